/** The sentences that platforms show where the answer would be. */
const notice = new RegExp(
  `^(?:${[
    '[很真]?抱歉|对不起|不好意思',
    '.{0,5}(?:服务器?|系统|网络|请求|访问|提问).{0,4}(?:繁忙|异常|错误|超时|失败|中断|频繁|开小差)了?',
    '.*聊的人太多了|Kimi有点累了|高峰期算力不足',
    '请.{0,6}(?:再试|重试|等待|再问我)',
    '请(?:先|重新)?登录.{0,6}',
    '(?:尊敬的用户)?[您你]好|这个问题我暂时无法回答|让我们换个话题再聊聊吧',
    '作为一个人工智能语言模型|我还没学习如何回答这个问题|您可以向我问一些其它的问题|我会尽力帮您解决的',
    '(?:正在|已停止)?(?:深度)?(?:思考|搜索|生成|回答)中?',
  ].join('|')})$`,
)

/** Returns whether a text consists of nothing but notices, or has no words at all. An answer may quote a notice. */
export const isNoAnswer = (text: string) =>
  text
    .replaceAll(' ', '')
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)
    .every(sentence => notice.test(sentence))
