import { useQuery } from '@tanstack/react-query'
import { PRACTICE_BRAND } from '../../common/practice'
import { webSiteUrl } from '../bridge'
import { Button } from '../kit/button'
import { text } from '../texts'
import { openInBrowser } from '../workspace/media-delivery-links'
import { canPractise } from './create-brand'

const t = text('common', 'workspace')

/** Offers the practice brand and the page for keys as long as no key has been entered. */
export function PracticeBrandHint({
  hasName,
  onChoose,
}: {
  /** The practice brand never replaces a name that the user has entered. */
  hasName: boolean
  onChoose(name: string): void
}) {
  const { data: isAvailable } = useQuery({ queryKey: ['practice-available'], queryFn: canPractise })
  if (!isAvailable) return null
  return (
    <p className="flex flex-wrap items-center rounded-control bg-surface px-3 py-1 text-body-sm text-secondary-foreground dark:bg-elevated">
      {t('brand.add.practice.hint')}
      <Button variant="link" size="sm" disabled={hasName} onClick={() => onChoose(PRACTICE_BRAND)}>
        {t('brand.add.practice.use', { name: PRACTICE_BRAND })}
      </Button>
      <Button
        variant="link"
        size="sm"
        className="ml-auto"
        onClick={() => openInBrowser(webSiteUrl('/dashboard'))}
      >
        {t('workspace:pt.enterKey')}
      </Button>
    </p>
  )
}
