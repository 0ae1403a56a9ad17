import { practiceContentPlatforms } from '../../common/practice-content-platforms'
import type { AnalysisChannel } from '../../common/schemas/deep-analysis'
import { publications } from '../practice/library'

/**
 * The sites that AI platforms cite most, each before the one that it belongs to. Other sites are named after their page
 * titles.
 */
const siteNames: Record<string, string> = {
  'zhihu.com': '知乎',
  'xiaohongshu.com': '小红书',
  'baijiahao.baidu.com': '百家号',
  'baike.baidu.com': '百度百科',
  'zhidao.baidu.com': '百度知道',
  'tieba.baidu.com': '百度贴吧',
  'baidu.com': '百度',
  'douyin.com': '抖音',
  'bilibili.com': '哔哩哔哩',
  'weibo.com': '微博',
  'mp.weixin.qq.com': '微信公众号',
  'news.qq.com': '腾讯新闻',
  'qq.com': '腾讯网',
  'sohu.com': '搜狐',
  '163.com': '网易',
  'sina.com.cn': '新浪',
  'toutiao.com': '今日头条',
  'smzdm.com': '什么值得买',
  'jd.com': '京东',
  'taobao.com': '淘宝',
  'tmall.com': '天猫',
  'pconline.com.cn': '太平洋科技',
  'zol.com.cn': '中关村在线',
  'ithome.com': 'IT之家',
  '36kr.com': '36氪',
  'csdn.net': 'CSDN',
  'people.com.cn': '人民网',
  'xinhuanet.com': '新华网',
  'ifeng.com': '凤凰网',
  'thepaper.cn': '澎湃新闻',
  // The media catalogue recognises the practice publications by these names.
  ...Object.fromEntries(Object.entries(publications).map(([host, name]) => [`${host}.localhost`, name])),
  ...Object.fromEntries(practiceContentPlatforms.map(({ host, name }) => [host, name])),
}

/** These words describe a page. Under such a name, different sites would be counted as one. */
const pageWords =
  '官网|官方|首页|主页|评测|测评|推荐|攻略|指南|排行|排名|榜|对比|价格|报价|参数|大全|最新|哪|怎么|如何|吗|20\\d\\d|\\d[款个大种]|\\d$'
/** Matches the site's name at the end of a title such as "家长实测：6 款台灯 - 都市家居周刊". */
const siteInTitle = new RegExp(`(?:\\s[-–—|]\\s|[_｜])(?!.*(?:${pageWords}))([^-–—|_｜]{2,20})$`)

/** Returns the sites of an answer's sources, one for each host name. */
export function findChannels(sources: string[], titles: Record<string, string>): AnalysisChannel[] {
  const channels = new Map<string, AnalysisChannel>()
  for (const source of sources) {
    if (!URL.canParse(source)) continue
    const url = new URL(source)
    const titled = titles[source]?.trim().match(siteInTitle)?.[1].trim()
    const known = channels.get(url.hostname)
    const name = knownName(url.hostname) ?? titled
    if (!known || (name && known.name === known.domain))
      channels.set(url.hostname, { domain: url.hostname, name: name ?? url.hostname, url: url.origin })
  }
  return [...channels.values()]
}

const knownName = (hostname: string) =>
  Object.entries(siteNames).find(([domain]) => hostname === domain || hostname.endsWith(`.${domain}`))?.[1]
