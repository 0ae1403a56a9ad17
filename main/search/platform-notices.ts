/** The sentences that platforms show where the answer would be. */
const notice = new RegExp(
  `^(?:${[
    '[很真非常]*抱歉|对不起|不好意思',
    '.{0,6}(?:服务|系统|网络|请求|访问|提问|聊天|使用|消息|内容|回答|回复|生成).{0,5}(?:繁忙|异常|错误|出错|超时|失败|中断|频繁|开小差|人数[过较太]多|上限)了?',
    '出错了|.*聊的人太多了|Kimi.{0,4}有点[累忙]了?|高峰期算力不足',
    '(?:请|点击|稍后|明天).{0,8}(?:再试|重试|等待|再问我|再来|检查网络)吧?',
    '请(?:先|重新)?登录.{0,6}',
    '.{0,8}(?:无法|不能|不支持|没学习如何)回答.{0,6}|.{0,4}换个话题.{0,4}',
    '作为一个人工智能语言模型|您可以向我问一些其它的问题|我会尽力帮您解决的',
    '(?:尊敬的用户)?[您你]好|我是.{1,8}|.{0,2}有什么.{0,4}帮.{0,6}',
    '正在.{1,10}|.{0,6}已?停止.{0,4}(?:思考|搜索|生成|回答)',
    '已?(?:深度)?(?:思考|搜索|生成|回答)中?|(?:已?(?:深度)?思考了?|用时)\\d+秒',
    '已?(?:搜索|阅读|找到|参考)[到了]?\\d+[个篇条].{0,6}',
  ].join('|')})$`,
)

/** Returns whether a text consists of nothing but notices, or has no words at all. An answer may quote a notice. */
export const isNoAnswer = (text: string) =>
  text
    .replaceAll(' ', '')
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)
    .every(sentence => notice.test(sentence))
