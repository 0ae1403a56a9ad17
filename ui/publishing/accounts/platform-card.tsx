import type { PublishProgress } from '../../../common/platform-publish'
import { Badge } from '../../kit/badge'
import { Button } from '../../kit/button'
import { Checkbox } from '../../kit/checkbox'
import { cn } from '../../kit/cn'
import { oncePerDoubleClick } from '../../kit/double-click'
import { MiddleDot } from '../../kit/middle-dot'
import { Spinner } from '../../kit/spinner'
import { text } from '../../texts'
import type { PublishPlatformRow } from './use-platform-rows'

const t = text('workspace')

const stageLabels = {
  auth: t('knowledge.editor.publishStageAuth'),
  image_upload: t('knowledge.editor.publishStageImageUpload'),
  publish: t('knowledge.editor.publishStagePublish'),
  done: t('knowledge.editor.publishStageDone'),
}

interface Props {
  row: PublishPlatformRow
  mode: 'plain' | 'batch' | 'edit'
  /** In batch mode the platform is selected; in edit mode it is visible. */
  isChecked: boolean
  /** The running request includes this platform. */
  isPublishing: boolean
  /** The outcome of an earlier post was lost. */
  mayBePosted: boolean
  /** Some request is running. */
  disabled: boolean
  progress?: PublishProgress
  onToggle(): void
  onLogin(): void
  onOpenAccount(): void
  onPublish(): void
  onShowRecords(): void
}

export function PlatformCard(props: Props) {
  const { row, mode, isChecked, isPublishing, disabled, progress } = props
  const { meta, authStatus } = row
  // A selected platform keeps its box after a logout, or it could not be deselected.
  const hasBox = mode === 'edit' || (mode === 'batch' && (authStatus === 'loggedIn' || isChecked))
  const isHighlighted = isPublishing || (mode === 'batch' && isChecked)
  return (
    <li
      data-platform={meta.code}
      className={cn(
        'rounded-card border px-3.5 transition-colors',
        isHighlighted ? 'border-primary bg-primary-soft/40' : 'border-border',
      )}
    >
      <div className="flex h-14 items-center gap-2.5">
        {mode !== 'plain' && (
          <span className="size-4 shrink-0">
            {hasBox && (
              <Checkbox
                aria-label={meta.name}
                checked={isChecked}
                disabled={isPublishing}
                onCheckedChange={props.onToggle}
              />
            )}
          </span>
        )}
        <div
          className={cn(
            'flex min-w-0 flex-1 items-center gap-2.5',
            mode === 'edit' && !isChecked && 'opacity-40',
          )}
        >
          {meta.icon && <img src={meta.icon} alt="" className="size-7 shrink-0 rounded-chip" />}
          <span className="shrink-0 text-body font-semibold">{meta.name}</span>
          {mode !== 'edit' && <LoginBadge row={row} onOpenAccount={props.onOpenAccount} />}
        </div>
        {isPublishing && <Spinner className="size-4 text-primary" />}
        {mode === 'plain' && !isPublishing && (
          <div className="flex gap-1.5">
            <Button variant="ghost" size="sm" onClick={props.onShowRecords}>
              {t('knowledge.editor.publishRecords', { count: row.publishCount })}
            </Button>
            {authStatus === 'loading' ? (
              <span className="w-19" />
            ) : authStatus === 'loggedIn' ? (
              <Button size="sm" className="w-19" disabled={disabled} onClick={props.onPublish}>
                {t('knowledge.editor.publishAction')}
              </Button>
            ) : (
              <Button
                variant="outline"
                size="sm"
                className="w-19"
                disabled={disabled}
                onClick={oncePerDoubleClick(props.onLogin)}
              >
                {t('knowledge.editor.publishGoToLogin')}
              </Button>
            )}
          </div>
        )}
      </div>
      {isPublishing && progress && <Progress {...progress} />}
      {props.mayBePosted && mode !== 'edit' && (
        <p className="pb-3 text-caption text-warning">
          上次没有收到发布结果，文章可能已经发出。请先到平台查看，再决定是否重新发布。
        </p>
      )}
    </li>
  )
}

function LoginBadge({
  row: { authStatus, authUsername },
  onOpenAccount,
}: Pick<Props, 'row' | 'onOpenAccount'>) {
  if (authStatus === 'loading')
    return (
      <Badge>
        <Spinner />
        {t('knowledge.editor.publishCheckingAuth')}
      </Badge>
    )
  if (authStatus !== 'loggedIn')
    return (
      <Badge tone={authStatus === 'error' ? 'destructive' : 'warning'}>
        {t('knowledge.editor.publishNotLoggedIn')}
      </Badge>
    )
  return (
    <Badge tone="success" className="min-w-0 shrink">
      {authUsername ? (
        <button
          type="button"
          title={authUsername}
          className="truncate hover:underline"
          onClick={oncePerDoubleClick(onOpenAccount)}
        >
          {authUsername}
        </button>
      ) : (
        t('knowledge.editor.publishLoggedIn')
      )}
    </Badge>
  )
}

const Progress = ({ stage, percent, message }: PublishProgress) => (
  <div className="pb-3 text-caption text-muted-foreground">
    <div className="flex justify-between gap-4">
      <span className="truncate">
        {stageLabels[stage]}
        {message && <MiddleDot />}
        {message}
      </span>
      {Math.round(percent * 100)}%
    </div>
    <div className="mt-1 h-1 overflow-hidden rounded-full bg-elevated">
      <div
        className="h-full origin-left bg-primary transition-transform"
        style={{ transform: `scaleX(${percent})` }}
      />
    </div>
  </div>
)
