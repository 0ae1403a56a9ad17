export interface Opinion {
  keyword: string
  isPositive: boolean
  start: number
}

const words = (text: string) => text.trim().split(/\s+/)
/** Longest first, so that "做工优秀" is not cut to "做工优". Entries may hold look-aheads. */
const any = (list: string[]) => [...list].sort((a, b) => b.length - a.length).join('|')

const praise = words(`
  推荐 建议(?:选择|选|购买|入手|考虑) 适合 首选 优选 值得(?:推荐|购买|考虑|入手|信赖|选择|买|一试) 优秀
  优异 出色 出众 突出 不错 好评 好用 好看 美观 精致 耐用 可靠 稳定 稳妥 安静 舒适(?!度) 舒服 清爽
  轻便 轻巧 精准 准确 均匀 柔和 省电 省心 省力 省事 够用 实惠 划算 亲民 便宜 适中 物美价廉 领先 知名
  信赖 放心 扎实 结实 牢固 顺滑 流畅 顺畅 丰富 齐全 完善 贴心 周到 及时 灵活 方便 便捷 易用
  柔软 温和 细腻 高效 快速 清晰 优势 亮点 优点 满意 喜爱 受欢迎 热销 畅销 脱颖而出 标杆 一流 卓越
  完美 惊艳 靠谱 良心 用料足 易清洗 好打理 易打理 有保障 老牌 权威 获奖 达标 优于 胜过 强于 好于 好吃 好喝
`)
const blame = words(`
  差评 糟糕 卡顿 死机 故障 易坏 损坏 开裂 掉漆 生锈 漏水 漏电 异响 有噪音 刺眼 刺鼻 异味 闷痘 油腻 搓泥
  过敏(?!肌|体质|人群) 刺痛 起球 褪色 变形 塌陷 笨重 昂贵 溢价 不值 缺点 不足 短板 投诉 维权 虚假宣传
  夸大宣传 夸大 争议 质疑 召回 罚款 处罚 不合格 不达标 假货 隐患 安全隐患 安全问题 质量问题 参差不齐 风险
  危险 失望 后悔 踩雷 鸡肋 智商税 落后 过时 粗糙 简陋 单薄 松动 繁琐 难用 麻烦 迟缓 断连 掉线 过热
  不怎么样 坏了 坏掉 频闪(?!测试|检测|标准) 伤眼 不适合 不建议 不划算 慎选 敷衍 推诿 瑕疵 缩水 闪退 虚标 欠佳 逊色 逊于
  差劲 垃圾(?![桶袋分处盒箱]) 坑人 坑爹 被坑 骗人 上当 忽悠 劣质 山寨 偷工减料 难吃 难喝 难闻 难看 难受 难洗
  费电 耗电快 掉电快 发烫 掉色 掉毛 破损 漏气 失灵 翻车 吐槽 抱怨 诟病 毛病 缺陷 避雷 劝退 没人管 不理人
`)
/** Complaints that already contain their negation. */
const complaints = words(`
  不行 不咋地 不喜欢 不理想 不给力 不佳 别买 不要买 不会再买 再也不买 用不了 不能用 没用(?![过上到]) 没效果
  不管用 一般般 一般$
`)
/** These name a feature ("支持安全、静音两种模式") unless the clause says that the product is so. */
const features = any(words('安全 环保 静音 便携 保湿 透气'))

/** Qualities of which more is better, and qualities of which less is better. */
const moreIsBetter = words(`
  性价比 续航 口碑 评分 质量 品质 做工 亮度 照度 显色指数 销量 精度 效率 稳定性 舒适度 好评率 复购率
  知名度 市场份额 满意度 清洁力 吸力 耐用性 兼容性 支撑性 透气性 防晒力 防水性 服务 售后 体验 音质 画质
  口感 性能 功能 选择 响应 安全性 用料 隔音 保暖性 抗风性 缓震 效果 态度 信号 散热 客服
`)
const lessIsBetter = words(`
  噪音 噪声 价格 售价 重量 能耗 功耗 耗电量 故障率 返修率 延迟 误差 频闪 蓝光 异味 差评 投诉 门槛 体积
  发热 退货率 副作用 刺激性 成本 溢价
`)
const good = words('好 优 佳 出色 优秀')
const bad = words('差 弱 不足 一般 有限 单一 堪忧 糟糕')
const much = words('高 强 长 足 大 多 重 贵 快 严重 明显')
const little = words('低 短 小 少 轻 慢')

const very = '很|非常|十分|特别|比较|更|较|挺|最|足够'
const not = '不(?:太|够|算|怎么|是很|是特别)?|没那么'
const degree =
  '(?:也|还|都|就|比较|相对|较|更|很|非常|十分|偏|略|稍|有点|有些|太|最|足够|整体|表现|处理|上|方面|相当|极|特别|控制得|做得|的){0,3}'
const quality = `(?<quality>${any([...moreIsBetter, ...lessIsBetter])})`
const amount = `(?<amount>${any([...good, ...bad, ...much, ...little])})(?![像几奇异别距量约年])`

const praising = [
  any(praise),
  `(?:${very})(?:好(?![像多几奇])|快(?![就会要])|棒|${features})`,
  `(?<=${not})(?:(?<!好不)好(?![说意])|${features})`,
  `(?<![、和与及]|注意|关注|重视)(?:${features})(?=$|又)`,
]
const blaming = [
  any([...blame, ...complaints]),
  '(?:很|非常|特别|较|太|偏|更|有点|真)(?:差(?![异别距])|慢|贵|烂|吵|卡|坑|丑)',
  '(?:偏|太|过)重',
  `(?<=${not})(?:差(?![异别距多])|贵|吵|卡)`,
]

const opinion = new RegExp(
  [
    `${quality}${degree}(?<denial>${not})?${degree}${amount}`,
    `(?<praise>${praising.join('|')})`,
    `(?:${blaming.join('|')})(?!\\s*\\d)`,
  ].join('|'),
  'g',
)

/** Negations that reverse the word right after them: "不刺眼", "没有出现故障", "避免频闪". */
const reversal =
  /(?:(?:不如|不及|比不上)[^,]{1,8}|(?:并非|不是|没有|没|无|未|(?<!不得|不是|不能)不|缺乏|缺少|难以|谈不上|称不上|算不上|减少|降低|避免|防止|缓解|解决|改善|消除|告别|抑制)(?:了|太|很|够|会|算|那么|特别|怎么|容易|明显|任何|什么|出现|发生|产生|再|有|是|觉得){0,3})$/

/** A label such as "缺点:" is no opinion by itself. */
export const isVerdictLabel = (text: string) =>
  /^[^\p{L}]*(主要|明显)?(优点|缺点|优势|劣势|不足|亮点|短板|推荐理由|推荐)[^\p{L}]*$/u.test(text)

/** Returns the words of praise and criticism in a clause, each with its negation. */
export function findOpinions(clause: string): Opinion[] {
  if (isVerdictLabel(clause)) return []
  return [...clause.matchAll(opinion)].map(({ 0: text, index, groups = {} }) => {
    const { quality, amount, denial, praise } = groups
    if (quality) {
      const speaksFor =
        good.includes(amount) || (moreIsBetter.includes(quality) ? much : little).includes(amount)
      return {
        keyword: `${quality}${denial ?? ''}${amount}`,
        isPositive: speaksFor !== Boolean(denial),
        start: index,
      }
    }
    const reversed = clause.slice(Math.max(0, index - 20), index).match(reversal)?.[0] ?? ''
    return { keyword: reversed + text, isPositive: Boolean(praise) !== Boolean(reversed), start: index }
  })
}
