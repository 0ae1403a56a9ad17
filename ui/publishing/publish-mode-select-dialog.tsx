/*
 * Lets the user choose between posting with their own accounts and paid placement in third-party
 * media, and shows the limits of each way beforehand. The dialog holds no state: the caller says
 * whether it is open and whether an article is being prepared, and gets the choice through
 * callbacks. Which limits appear is decided once, when the module loads, by whether the service
 * runs on the local machine.
 */
import { ArrowRight, Check, Info, Newspaper, UserRound } from 'lucide-react'
import { isLoopbackUrl } from '../../common/loopback-url'
import { pageSettings } from '../bridge'
import { cn } from '../kit/cn'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../kit/dialog'
import { Spinner } from '../kit/spinner'
import { text } from '../texts'

const t = text('workspace')

/**
 * The keys double as the names of the modes: they type `ModeCard`, select its notice in `limits`
 * and form part of its text keys.
 */
const icons = { direct: UserRound, thirdParty: Newspaper }

/** The limits of each mode, shown before the user puts any work into it. */
const limits = isLoopbackUrl(pageSettings.serviceUrl)
  ? {
      direct: '目前还不能发布到今日头条等上述平台，只能发到本机的练习平台。',
      thirdParty: '目前只有虚构的练习媒体：不会扣款，文章也不会发到真实媒体。',
    }
  : { direct: '目前还不能发布到今日头条等上述平台。' }

export function PublishModeSelectDialog({
  open,
  isPreparing,
  onClose,
  onSelectDirectPublish,
  onSelectThirdPartyPublish,
}: {
  /**
   * The caller controls visibility; choosing a mode does not close the dialog by itself.
   */
  open: boolean
  /** The article is being prepared for a paid placement. */
  isPreparing: boolean
  onClose(): void
  onSelectDirectPublish(): void
  onSelectThirdPartyPublish(): void
}) {
  return (
    <Dialog open={open} onClose={onClose} className="max-w-180">
      <DialogHeader>
        <DialogTitle>{t('mediaDelivery.modeSelect.title')}</DialogTitle>
        <DialogDescription className="mt-1">{t('mediaDelivery.modeSelect.desc')}</DialogDescription>
        <DialogClose />
      </DialogHeader>
      <DialogContent className="grid grid-cols-2 gap-4 pb-6">
        <ModeCard mode="direct" disabled={isPreparing} onSelect={onSelectDirectPublish} />
        <ModeCard
          mode="thirdParty"
          disabled={isPreparing}
          busy={isPreparing}
          onSelect={onSelectThirdPartyPublish}
        />
      </DialogContent>
    </Dialog>
  )
}

/**
 * While `disabled`, the card has no click handler, and that is what blocks a choice:
 * `aria-disabled` only announces the state. Unlike `disabled`, it lets the button keep the focus
 * during preparation. A mode without an entry in `limits` shows no notice.
 */
function ModeCard({
  mode,
  disabled,
  busy,
  onSelect,
}: {
  mode: keyof typeof icons
  disabled: boolean
  busy?: boolean
  onSelect(): void
}) {
  const Icon = icons[mode]
  // For `direct` the title's key becomes `mediaDelivery.modeSelect.directTitle`. `as const` keeps
  // the literal type, so the composed keys remain known to the type checker.
  const key = `mediaDelivery.modeSelect.${mode}` as const
  return (
    <button
      type="button"
      data-autofocus={mode === 'direct' || undefined}
      aria-disabled={disabled}
      onClick={disabled ? undefined : onSelect}
      className="group flex flex-col rounded-card border border-border p-5 text-left transition-colors hover:border-primary hover:bg-primary-soft/40"
    >
      <span className="flex size-10 items-center justify-center rounded-control bg-elevated text-secondary-foreground">
        <Icon className="size-5" />
      </span>
      <span className="mt-4 text-heading">{t(`${key}Title`)}</span>
      <span className="mt-1 min-h-10 text-body-sm text-secondary-foreground">{t(`${key}Desc`)}</span>
      <span className="mt-3 mb-4 flex flex-col gap-2 border-t border-border pt-4">
        {[t(`${key}Feature1`), t(`${key}Feature2`)].map((feature, i) => (
          <span key={feature} className="flex gap-2 text-caption text-muted-foreground">
            {/* The notice below rules out the platforms that the first line of this mode names. */}
            <Check className={cn('mt-0.5 size-3.5 shrink-0', mode === 'direct' && i === 0 && 'invisible')} />
            {feature}
          </span>
        ))}
      </span>
      {limits[mode] && (
        <span className="mb-4 flex gap-2 rounded-control bg-warning-soft px-3 py-2 text-body-sm text-warning">
          <Info className="mt-0.5 size-4 shrink-0" />
          {limits[mode]}
        </span>
      )}
      <span className="mt-auto flex items-center gap-1 text-body font-semibold text-primary">
        {t(`${key}Btn`)}
        {busy ? (
          <Spinner className="size-4" />
        ) : (
          <ArrowRight className="size-4 transition-transform group-hover:translate-x-0.5" />
        )}
      </span>
    </button>
  )
}
