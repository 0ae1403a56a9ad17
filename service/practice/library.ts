export interface Article {
  /** "home/desk-lamps-one-term": the publication's host name and the page's path. */
  id: string
  publication: string
  slug: string
  title: string
  date: string
  text: string
}

interface Answer {
  text: string
  sources: Article[]
}

/** The sites that practice answers cite, by the first part of their host name. All are invented. */
export const publications: Record<string, string> = {
  news: '晨间消费报',
  home: '都市家居周刊',
  review: '拆箱研究所',
  forum: '邻里问答',
}

const read = (files: Record<string, string>) =>
  Object.entries(files).map(([path, file]) => {
    const [head, ...rest] = file.split('\n---\n')
    const fields = Object.fromEntries(head.split('\n').map(line => line.split(/: ?(.*)/, 2)))
    return { path: path.replace(/^\.\/\w+\/|\.md$/g, ''), fields, text: rest.join('\n---\n').trim() }
  })

export const articles: Article[] = read(
  import.meta.glob<string>('./articles/*/*.md', { query: '?raw', import: 'default', eager: true }),
).map(({ path, fields, text }) => {
  const [publication, slug] = path.split('/')
  return { id: path, publication, slug, title: fields.title, date: fields.date, text }
})

const list = (text = '') => text.split(' ').filter(Boolean)

const answers = read(
  import.meta.glob<string>('./answers/*.md', { query: '?raw', import: 'default', eager: true }),
).map(({ path, fields, text }) => ({
  path,
  /** `words` match the question's subject, and `kind` chooses among several answers on that subject. */
  words: list(fields.words),
  kind: list(fields.kind),
  text,
  sources: list(fields.sources).map(id => articles.find(article => article.id === id)!),
}))

/** Returns the best matching answer, or the general one if none matches the question's subject. */
export function answerTo(question: string): Answer {
  const hits = (words: string[]) => words.filter(word => question.includes(word)).length
  const fitting = answers
    .map(answer => ({ answer, subject: hits(answer.words), kind: hits(answer.kind) }))
    .filter(({ answer, subject, kind }) => subject > 0 && (kind > 0 || !answer.kind.length))
    .sort((a, b) => b.kind - a.kind || b.subject - a.subject)
  return fitting[0]?.answer ?? answers.find(({ path }) => path === 'general')!
}
