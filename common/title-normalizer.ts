interface TitleMatch {
  isMatch: true
  /** The confidence is 1, or 0.95 when the match relied on a truncated reference title. */
  confidence: 1 | 0.95
}

const DELIMITER_REGEX = /[-–—]{1,2}|[_|丨｜·•/]|::?|：|[?？]+/
const PUNCTUATION_REGEX = /[《》「」『』"'“”‘’（）()[\]【】{}<>〔〕!！?？,，.。;；:：~～]/g

/** The names of sites that add their name to every page title. */
const COMMON_SITE_NOISE_WORDS = new Set(
  [
    '搜狐 搜狐网 搜狐科技 搜狐新闻 搜狐汽车 搜狐财经 知乎 知乎专栏 知乎日报 今日头条 头条 头条网 36氪 36kr',
    '腾讯 腾讯新闻 腾讯网 腾讯科技 网易 网易新闻 网易网 网易科技 新浪 新浪网 新浪财经 新浪科技 新浪新闻',
    '微信公众平台 微信 微信公众号 简书 csdn 百家号 搜狗 百度 虎嗅 虎嗅网 钛媒体',
  ].flatMap(line => line.split(' ')),
)
const LONGEST_NOISE_WORD = 6

/** Titles with these words are similar on many sites, so they need more text to identify an article. */
const TEMPLATE_PATTERNS = [
  /十大|十佳|排行榜|排名|榜单|大盘点|top\s*\d/i,
  /选购指南|选购技巧|哪个好|好用吗|怎么选|购买攻略|测评|评测/,
  /早报|晚报|快讯|简讯|行业周刊|每周动态|月度报告/,
]

const CUT_OFF = /(?:…|[.．…]{2})$/
const SHORTEST_CUT_OFF_TITLE = 8

type Text = string | null | undefined

function splitSegments(title: Text): string[] {
  if (typeof title !== 'string') return []
  return title
    .split(DELIMITER_REGEX)
    .map(segment => segment.trim())
    .filter(segment => segment !== '')
}

function cleanSegment(segment: Text): string {
  if (typeof segment !== 'string') return ''
  return segment.normalize('NFKC').replace(PUNCTUATION_REGEX, '').replace(/\s+/g, '').toLowerCase()
}

function isTemplateTitle(title: Text): boolean {
  return typeof title === 'string' && TEMPLATE_PATTERNS.some(pattern => pattern.test(title))
}

/** Removes the segments that only name the site, unless no others remain. */
function filterDomainNoise(segments: string[], rootDomain: string): string[] {
  const domainWord = rootDomain.split('.', 1)[0]!.toLowerCase()
  const telling = segments.filter(segment => {
    const cleaned = cleanSegment(segment)
    const isSiteName = cleaned.length <= LONGEST_NOISE_WORD && COMMON_SITE_NOISE_WORDS.has(cleaned)
    return cleaned !== '' && cleaned !== domainWord && !isSiteName
  })
  return telling.length ? telling : segments
}

/** Returns whether a title has enough text to identify an article. */
function meetsEntropyThreshold(title: Text, segments: string[]): boolean {
  if (!title) return false
  const lengths = (segments.length ? segments : [title]).map(segment => cleanSegment(segment).length)
  const length = lengths.reduce((sum, each) => sum + each, 0)
  if (length < 10 || !isTemplateTitle(title)) return length >= 10
  return length >= 18 || lengths.filter(each => each >= 2).length >= 2
}

/**
 * Checks whether every segment of the published title occurs in the reference's title, which may also name its site.
 */
function matchTitle(published: Text, reference: Text, rootDomain: string): TitleMatch | null {
  const publishedSegments = filterDomainNoise(splitSegments(published), rootDomain)
  const referenceSegments = filterDomainNoise(splitSegments(reference), rootDomain)
  if (!meetsEntropyThreshold(published, publishedSegments)) return null
  if (!meetsEntropyThreshold(reference, referenceSegments)) return null

  const wanted = publishedSegments
    .map(cleanSegment)
    .filter(text => text !== '')
    .sort((a, b) => b.length - a.length)
  const free = referenceSegments
    .map(segment => ({ text: cleanSegment(segment), isCutOff: CUT_OFF.test(segment.trim()) }))
    .filter(({ text }) => text !== '')
  if (!wanted.length) return null

  let confidence: TitleMatch['confidence'] = 1
  for (const text of wanted) {
    let found = free.findIndex(item => item.text === text)
    if (found < 0) {
      found = free.findIndex(
        item => item.isCutOff && item.text.length >= SHORTEST_CUT_OFF_TITLE && text.startsWith(item.text),
      )
      confidence = 0.95
    }
    if (found < 0) return null
    free.splice(found, 1)
  }
  return { isMatch: true, confidence }
}

const keyOf = (cleaned: string) => cleaned.slice(0, SHORTEST_CUT_OFF_TITLE)

/** Returns a key for looking up titles: a reference's title can only match if `referenceKeys` has this key. */
function publishedKey(title: Text, rootDomain: string): string {
  const segments = filterDomainNoise(splitSegments(title), rootDomain).map(cleanSegment)
  return keyOf(segments.sort((a, b) => b.length - a.length)[0] ?? '')
}

const referenceKeys = (title: Text) => splitSegments(title).map(cleanSegment).map(keyOf)

/** Compares the titles of a published article and of a cited page of the same site. */
export const TitleNormalizer = {
  splitSegments,
  cleanSegment,
  isTemplateTitle,
  filterDomainNoise,
  meetsEntropyThreshold,
  matchTitle,
  publishedKey,
  referenceKeys,
}
