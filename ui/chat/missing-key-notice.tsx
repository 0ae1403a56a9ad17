import { useQuery } from '@tanstack/react-query'
import { KeyRound } from 'lucide-react'
import { useEffect, useState } from 'react'
import { PRACTICE_BRAND } from '../../common/practice'
import { hasPlatformKey } from '../app/key-changes'
import { webSiteUrl } from '../bridge'
import { Button } from '../kit/button'
import { text } from '../texts'
import { openInBrowser } from '../workspace/media-delivery-links'

const t = text('workspace')

const CHECK_INTERVAL_MS = 3000

/** Opens the service's page with the keys. */
export const EnterKeyButton = () => (
  <Button size="sm" onClick={() => openInBrowser(webSiteUrl('/dashboard'))}>
    {t('pt.enterKey')}
  </Button>
)

/** Shows after a question that lacked a key. `onContinue` is called as soon as there is one. */
export function MissingKeyNotice({ onContinue }: { onContinue(): void }) {
  const { data: hasKey } = useQuery({
    queryKey: ['platform-key'],
    queryFn: hasPlatformKey,
    refetchInterval: CHECK_INTERVAL_MS,
    // The key is entered in another window.
    refetchIntervalInBackground: true,
  })
  // An old question, or one for which an existing key did not help, goes on only when the user says so.
  const [hadKey, setHadKey] = useState<boolean>()
  if (hadKey === undefined && hasKey !== undefined) setHadKey(hasKey)
  const isEntered = hadKey === false && !!hasKey
  // biome-ignore lint/correctness/useExhaustiveDependencies: the question is asked again once.
  useEffect(() => {
    if (isEntered) onContinue()
  }, [isEntered])

  return (
    <div role="status" className="mt-1 flex gap-2.5 rounded-card border border-border bg-surface p-3">
      <KeyRound className="mt-0.75 hidden size-4 shrink-0 text-primary @3xs:block" />
      <div className="min-w-0 flex-1">
        <h3 className="font-semibold">{hadKey ? '已经有密钥了' : '填写密钥后即可开始'}</h3>
        <p className="mt-0.5 text-body-sm text-secondary-foreground">
          {hadKey
            ? '提问时还没有密钥，现在可以继续了，不用重新提问。'
            : '品牌助手需要任意一个 AI 平台的密钥。填好后会自动继续，不用重新提问。'}
        </p>
        <div className="mt-2.5">
          {hadKey ? (
            <Button size="sm" onClick={onContinue}>
              继续
            </Button>
          ) : (
            <EnterKeyButton />
          )}
        </div>
        {!hadKey && (
          <p className="mt-2.5 text-caption text-muted-foreground">
            还没有密钥？点击左上角的品牌名，可以先用练习品牌「{PRACTICE_BRAND}」免费体验。
          </p>
        )}
      </div>
    </div>
  )
}
