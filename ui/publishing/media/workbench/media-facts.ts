import type { MediaPlatformItem } from '../../../../common/media-delivery'
import { text } from '../../../texts'
import { formatMediaPublishDuration } from '../publish-duration'

const t = text('workspace')

type Fact = [label: string, value: string]

const shown = (value?: string | number | null) => (value == null || value === '' ? '-' : String(value))
const yesNo = (value?: boolean) => (value ? '是' : '否')

export const supported = (value: unknown) =>
  t(value ? 'mediaDelivery.detail.supported' : 'mediaDelivery.detail.unsupported')

function basicFacts(medium: MediaPlatformItem): Fact[] {
  const { news_detail: news, self_media_detail: account } = medium
  const duration: Fact = [t('mediaDelivery.card.duration'), formatMediaPublishDuration(medium)]
  return medium.resource_kind === 'news'
    ? [
        [t('mediaDelivery.card.channel'), shown(news?.channel_type)],
        [t('mediaDelivery.card.region'), news?.province || '全国'],
        duration,
      ]
    : [
        [t('mediaDelivery.card.platform'), shown(account?.platform)],
        [t('mediaDelivery.card.industry'), shown(account?.industry)],
        [t('mediaDelivery.card.fans'), shown(account?.fans_num_label)],
        duration,
      ]
}

export function cardFacts(medium: MediaPlatformItem): Fact[] {
  if (medium.resource_kind !== 'news') return basicFacts(medium)
  const rank = t(
    medium.news_detail?.portal_media ? 'mediaDelivery.card.portal' : 'mediaDelivery.card.regular',
  )
  return [...basicFacts(medium), [t('mediaDelivery.card.portalType'), rank]]
}

export const detailFacts = (medium: MediaPlatformItem): Fact[] => [
  ...basicFacts(medium),
  ...(medium.resource_kind === 'news' ? newsFacts(medium) : accountFacts(medium)),
]

const newsFacts = ({ news_detail: news }: MediaPlatformItem): Fact[] => [
  [t('mediaDelivery.card.portal'), yesNo(news?.portal_media)],
  [
    t('mediaDelivery.card.include'),
    news?.include_condition_code
      ? news.include_condition_label || '百度包收录'
      : t('mediaDelivery.detail.notIncludeGuaranteed'),
  ],
  ['PC / 移动权重', `PR ${shown(news?.pc_weight)} / 移动 ${shown(news?.mobile_weight)}`],
  ['周末出稿', supported(news?.weekend_publish)],
  ['首发保障', news?.first_publish ? '支持' : '否'],
  ['存活保证', news?.keep_3_month ? '保证3个月' : '常规存活'],
]

const accountFacts = ({ self_media_detail: account }: MediaPlatformItem): Fact[] => [
  ['阅读量级', shown(account?.read_num_label)],
  ['账号认证', account?.account_auth ? '已认证官方账号' : '普通自媒体'],
  ['权威媒体认证', yesNo(account?.authority_media)],
  ['周末出稿', supported(account?.weekend_publish)],
  [
    '视频稿 / 微头条',
    `${account?.can_video ? '支持视频' : '不支持视频'} / ${account?.can_weitoutiao ? '支持微头条' : '无微头条'}`,
  ],
]
