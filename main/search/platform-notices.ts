const assistants = '豆包|元宝|文心|千问|Kimi|DeepSeek|助手|模型'

/** The sentences with which platforms explain that they do not answer or go on. */
const failures = [
  `(?:${assistants}|当前|现在|目前|今[日天]|免费|[您你]|的|平台|AI|[本该]次?|由于|检测到|发生|出现|连接|联网|深度|思考|搜索|已|达到?)*(?:服务|系统|网络|请求|访问|提问|聊天|使用|对话|消息|内容|回答|回复|生成|操作|次数|额度).{0,5}(?:繁忙|异常|错误|出错|超时|失败|中断|断开|频繁|开小差|不给力|不可用|人数[过较太]多|上限|限制|用[完尽])了?`,
  '(?:当前|目前|前方|模型|排队)*(?:用户|人数|访问量|负载)[过较太][多大高]',
  '出错[了啦]|出了点问题|.*聊的人太多了|Kimi.{0,4}有点[累忙]了?|高峰期算力不足',
  '(?:[您你]|用户|回答|深度|思考)*已?停止(?:了?(?:本次)?(?:思考|搜索|生成|回答))?',
]

/** Other sentences that platforms show where the answer would be. */
const others = [
  '[很真非常]*抱歉|对不起|不好意思',
  '(?:请|点击|稍后|明天|刷新).{0,8}(?:再试|重试|等待|稍[候等后]|再问我|再来|检查网络|新建?对话)吧?',
  '请(?:先|重新)?登录(?:账号|(?:后|以|使用).{0,6})?|登录.{0,2}(?:过期|失效)',
  '.{0,6}(?:会员|登录).{0,3}继续(?:使用|对话|提问)',
  '.{0,8}(?:无法|不能|不支持|没学习如何)回答.{0,6}|我?(?:暂时)?无法(?:给到|提供)相关(?:内容|信息)',
  '.{0,12}没有?学会.{0,8}|.{0,4}换个(?:话题|问题).{0,4}',
  '作为一个人工智能语言模型|您可以向我问一些其它的问题|我会尽力帮您解决的',
  `(?:尊敬的用户)?[您你]好|我是.{0,6}(?:${assistants})|很高兴.{2,6}|.{0,2}有什么.{0,4}帮.{0,6}`,
  '正在(?!.*(?:[售销卖促折产招]|上市|研发|营业|推广|投放)).{1,10}',
  '已?(?:深度)?(?:思考|搜索|生成|回答)中?|(?:已?(?:深度)?思考了?|用时)\\d+秒',
  '已?(?:搜索|阅读|找到|参考)[到了]?\\d+[个篇条](?:.{0,2}(?:网页|网站|结果|来源|资料|信息|文章|内容|关键词))?',
]

const oneOf = (sentences: readonly string[]) => new RegExp(`^(?:${sentences.join('|')})$`)
const failure = oneOf(failures)
const notice = oneOf([...failures, ...others])

const sentencesOf = (text: string) =>
  text
    .replaceAll(' ', '')
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)

/** Returns whether a text consists of nothing but notices, or has no words at all. An answer may quote a notice. */
export const isNoAnswer = (text: string) => sentencesOf(text).every(sentence => notice.test(sentence))

/** Returns whether a notice says that the platform will answer no further question for the time being. */
export const isQuotaUsedUp = (notice: string) =>
  /(?:次数|额度|今[日天]).{0,6}(?:用[完尽]|上限|限制)/.test(notice)

/** These belong to the answer, whatever they say. */
const listItemOrHeading = /^(-|#+)\s/

/**
 * Returns the last paragraph of an answer if it only says that the platform has broken the answer off. A quota is counted
 * in questions, so an answer that ends with its notice is complete.
 */
export function breakOffNotice(answer: string): string | undefined {
  const end = answer
    .trim()
    .split(/\n\s*\n/)
    .at(-1)!
  const isNotice = isNoAnswer(end) && sentencesOf(end).some(sentence => failure.test(sentence))
  return isNotice && !isQuotaUsedUp(end) && !listItemOrHeading.test(end) ? end : undefined
}
