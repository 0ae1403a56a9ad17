import { useQuery } from '@tanstack/react-query'
import { PRACTICE_BRAND, PRACTICE_PLATFORM } from '../../common/platform-names'
import { desktopAPI } from '../bridge'
import { Button } from '../kit/button'
import { text } from '../texts'

const t = text('common')

/** Offers the practice brand while the practice platform is available, which means that no key has been entered. */
export function PracticeBrandHint({ onChoose }: { onChoose(name: string): void }) {
  const { data: platforms } = useQuery({
    queryKey: ['trackable-platforms'],
    // A failure only hides the hint, so it shows no toast.
    queryFn: async () => (await desktopAPI.platforms.listTrackable()).data ?? [],
  })
  if (!platforms?.some(({ code, isAvailable }) => code === PRACTICE_PLATFORM && isAvailable)) return null
  return (
    <p className="flex flex-wrap items-center rounded-control bg-surface px-3 py-1 text-body-sm text-secondary-foreground">
      {t('brand.add.practice.hint')}
      <Button variant="link" size="sm" onClick={() => onChoose(PRACTICE_BRAND)}>
        {t('brand.add.practice.use', { name: PRACTICE_BRAND })}
      </Button>
    </p>
  )
}
