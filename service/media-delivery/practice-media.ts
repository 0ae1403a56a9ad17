import { createHash } from 'node:crypto'
import { STATIC_FALLBACK_INDUSTRIES } from '../../common/industries'
import type { MediaPlatformItem } from '../../common/media-delivery'
import { articles, publications } from '../practice/library'

/** An invented medium, with what only the service knows of it. */
export interface PracticeMedium {
  item: MediaPlatformItem
  /** The practice publication on which its articles appear. */
  publication: string
  /** The name under which AI answers cite the medium, if they do. */
  sourceName?: string
  fansCode?: string
  /** When set, the medium refuses every article for this reason. */
  rejection?: string
}

const { news_channel_types: CHANNELS, wmedia_industries: INDUSTRIES } = STATIC_FALLBACK_INDUSTRIES
const PREFIXES = '青禾 望潮 远岫 拾光 南枝 听澜 北辰 知秋 云栖 临溪 朝露 长亭 白鹭 松涛 晚晴 星野 澄江'.split(
  ' ',
)
const NEWS_ENDINGS = ['网', '周刊', '观察', '在线', '快报']
const ACCOUNT_ENDINGS = ['笔记', '说', '研究室', '手册', '日常']
const PROVINCES = ['', '', '', '北京', '上海', '广东', '浙江', '四川', '湖北', '福建']
const ACCOUNT_PLATFORMS = ['邻里问答', '拆箱研究所', '拾页号', '小巷笔记', '片刻视频', '围炉专栏']
const AI_CODES = ['a', 'b', 'c', 'd', 'f']
const AVERAGE_HOURS = [0.5, 1, 2, 3, 5, 8, 12, 30, 50, 0]
const READERS = ['1000 以下', '1000 - 1万', '1万 - 10万', '10万+']
const FANS_TIERS = Object.entries({
  1: '0 - 1000',
  5: '1001 - 5000',
  10: '5001 - 1万',
  50: '1万 - 5万',
  100: '5万 - 10万',
  1000: '10万 - 100万',
  5000: '100万 - 500万',
  10000: '500万+',
})
/** The publication time of news media that have no average. */
const TIME_CLASSES = [
  { publication_time_code: 24 },
  { publication_time_code: 48, publication_time_label: '隔天出稿' },
  {},
]
const CITED_CHANNELS = ['新闻资讯', '房产家居', 'IT科技', '生活消费']
const REMARK = '练习媒体：文章只发布在这台电脑的练习网站上。\n标题不超过 30 字，正文请勿带联系方式。'
const REJECTION = '稿件与栏目定位不符（练习用的退稿）'

/** Invents a catalogue with media of both kinds. A medium's facts follow from its code, so they never change. */
export function inventMedia(
  count: number,
  publicationUrl: (publication: string) => string,
): PracticeMedium[] {
  const hosts = Object.keys(publications)
  return Array.from({ length: count }, (_, position) => {
    const index = Math.floor(position / 2)
    const dice = new Dice(position)
    const publication = hosts[index % hosts.length]
    const rejection = index % 9 === 5 ? REJECTION : undefined
    const aiCodes = AI_CODES.filter(() => dice.chance(0.45)).join(',')
    const detail = {
      avg_publish_time_seconds: dice.pick(AVERAGE_HOURS) * 3600,
      weekend_publish: dice.chance(0.5),
      geo_rank: aiCodes ? 1 : 0,
      geo_rank_platform: aiCodes,
      entrance_link: publicationUrl(publication),
      case_link: dice.chance(0.7) ? `${publicationUrl(publication)}/${SAMPLES[publication]}` : undefined,
      remark: rejection ? `${REMARK}\n这家媒体总是退稿，可用来练习发布失败的处理。` : REMARK,
    }
    const price = (30 + 5 * dice.below(130) + dice.pick([0, 0, 0, 0.5, 0.9])).toFixed(2)
    const invent = position % 2 ? selfMedium : newsMedium
    return { publication, rejection, ...invent(index, dice, price, detail) }
  })
}

const SAMPLES = Object.fromEntries(articles.map(({ publication, slug }) => [publication, slug]))

type Invent = (
  index: number,
  dice: Dice,
  price: string,
  detail: { avg_publish_time_seconds: number },
) => Omit<PracticeMedium, 'publication'>

/** The first news media are the publications that the practice chat site cites. */
const newsMedium: Invent = (index, dice, price, detail) => {
  const sourceName: string | undefined = Object.values(publications)[index]
  const channel = CITED_CHANNELS[index] ?? CHANNELS[index % CHANNELS.length]
  const topic = channel.replace(/^IT|网站$/, '').slice(0, 2)
  const name = sourceName ?? `${PREFIXES[index % PREFIXES.length]}${topic}${dice.pick(NEWS_ENDINGS)}`
  const news_detail = {
    ...detail,
    ...(detail.avg_publish_time_seconds ? {} : dice.pick(TIME_CLASSES)),
    ...(dice.chance(0.4) && { include_condition_code: 1, include_condition_label: '包网页收录' }),
    channel_type: channel,
    province: dice.pick(PROVINCES) || undefined,
    portal_media: dice.chance(0.3),
    pc_weight: 1 + dice.below(8),
    mobile_weight: 1 + dice.below(8),
    first_publish: dice.chance(0.3),
    keep_3_month: dice.chance(0.6),
  }
  return {
    sourceName,
    item: { code: `news-${index + 1}`, name: `${name}（练习）`, resource_kind: 'news', price, news_detail },
  }
}

const selfMedium: Invent = (index, dice, price, detail) => {
  const industry = INDUSTRIES[index % INDUSTRIES.length]
  const platform = dice.pick(ACCOUNT_PLATFORMS)
  const [fansCode, fans_num_label] = dice.pick(FANS_TIERS)
  const name = `${PREFIXES[index % PREFIXES.length]}${industry}${dice.pick(ACCOUNT_ENDINGS)}（练习）`
  const self_media_detail = {
    ...detail,
    platform,
    industry,
    fans_num_label,
    read_num_label: dice.pick(READERS),
    account_auth: dice.chance(0.5),
    authority_media: dice.chance(0.15),
    can_video: dice.chance(0.4),
    can_weitoutiao: dice.chance(0.4),
  }
  return {
    sourceName: platform,
    fansCode,
    item: { code: `self-${index + 1}`, name, resource_kind: 'self_media', price, self_media_detail },
  }
}

/** Repeatable random choices: the same seed gives the same sequence, for up to 32 choices. */
class Dice {
  readonly #bytes: Iterator<number>

  constructor(seed: number) {
    this.#bytes = createHash('sha256').update(String(seed)).digest().values()
  }

  below = (limit: number) => this.#bytes.next().value % limit
  chance = (probability: number) => this.below(256) < probability * 256
  pick = <T>(values: readonly T[]) => values[this.below(values.length)]
}
