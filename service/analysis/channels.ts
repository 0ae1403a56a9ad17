import { practiceContentPlatforms } from '../../common/practice-content-platforms'
import type { AnalysisChannel } from '../../common/schemas/deep-analysis'
import { publications } from '../practice/library'

/**
 * The host names that AI platforms cite most. Other parts of these sites get the site's name with their own host name,
 * and other sites are named after their page titles.
 */
const siteNames: Record<string, string> = {
  'zhuanlan.zhihu.com': '知乎专栏',
  'www.zhihu.com': '知乎',
  'www.xiaohongshu.com': '小红书',
  'baijiahao.baidu.com': '百家号',
  'baike.baidu.com': '百度百科',
  'zhidao.baidu.com': '百度知道',
  'tieba.baidu.com': '百度贴吧',
  'www.baidu.com': '百度',
  'www.douyin.com': '抖音',
  'www.bilibili.com': '哔哩哔哩',
  'weibo.com': '微博',
  'mp.weixin.qq.com': '微信公众号',
  'news.qq.com': '腾讯新闻',
  'www.qq.com': '腾讯网',
  'www.sohu.com': '搜狐',
  'www.163.com': '网易',
  'www.sina.com.cn': '新浪',
  'www.toutiao.com': '今日头条',
  'www.smzdm.com': '什么值得买',
  'www.jd.com': '京东',
  'www.taobao.com': '淘宝',
  'www.tmall.com': '天猫',
  'www.pconline.com.cn': '太平洋科技',
  'www.zol.com.cn': '中关村在线',
  'www.ithome.com': 'IT之家',
  '36kr.com': '36氪',
  'blog.csdn.net': 'CSDN 博客',
  'www.csdn.net': 'CSDN',
  'www.people.com.cn': '人民网',
  'www.xinhuanet.com': '新华网',
  'www.ifeng.com': '凤凰网',
  'www.thepaper.cn': '澎湃新闻',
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

/** Each host name is counted separately, so no two of them may have the same name. */
function knownName(hostname: string) {
  const site = Object.keys(siteNames).find(host => `.${hostname}`.endsWith(`.${host.replace(/^www\./, '')}`))
  return siteNames[hostname] ?? (site && `${siteNames[site]}（${hostname}）`)
}
