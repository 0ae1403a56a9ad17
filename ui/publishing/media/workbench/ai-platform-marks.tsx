import { detailOf, type MediaPlatformItem } from '../../../../common/media-delivery'
import { Hint } from '../../../kit/tooltip'
import { StrongText, text } from '../../../texts'
import { parseAiPlatforms } from './filters'

const t = text('workspace')

/** The logos of the AI platforms that tend to cite the medium. */
export function AiPlatformMarks({
  medium,
  emptyText,
  showNames = false,
}: {
  medium: MediaPlatformItem
  emptyText: string
  showNames?: boolean
}) {
  const platforms = parseAiPlatforms(detailOf(medium)?.geo_rank_platform)
  if (!platforms.length) return <span className="text-muted-foreground">{emptyText}</span>
  return platforms.map(({ code, name, icon }) => (
    <Hint key={code} text={<StrongText text={t('mediaDelivery.card.aiPlatformTip')} values={{ name }} />}>
      <span className="inline-flex items-center gap-1">
        <img src={icon} alt={showNames ? '' : name} className="size-4.5 rounded-[4px]" />
        {showNames && name}
      </span>
    </Hint>
  ))
}
