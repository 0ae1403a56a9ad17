import { Fragment } from 'react'
import common from './locales/zh-CN/common.json'
import login from './locales/zh-CN/login.json'
import workspace from './locales/zh-CN/workspace.json'

const chinese = { common, workspace, login }

type Tables = typeof chinese
type Namespace = keyof Tables
type KeyOf<N extends Namespace> = { [M in N]: keyof Tables[M] & string }[N]
type NamedKey = { [M in Namespace]: `${M}:${keyof Tables[M] & string}` }[Namespace]

type Values = Record<string, unknown>

/**
 * Returns the text for a key. A key that may not be in the tables, such as one built from a code, needs a fallback
 * text.
 */
interface Lookup<N extends Namespace> {
  (key: KeyOf<N> | NamedKey, values?: Values): string
  (key: string, fallback: string, values?: Values): string
}

/** Replaces each name in double braces with its value. */
const fillText = (text: string, values: Values) =>
  text.replace(/\{\{(\w+)\}\}/g, (_, name) => String(values[name] ?? ''))

/**
 * Creates lookups over the tables of one or more languages, in order of preference. The page bundles only Chinese.
 * The other languages, which no screen offers yet, fall back to Chinese where they lack a text.
 */
export function lookupIn(...languages: Partial<Record<Namespace, Record<string, string>>>[]) {
  const find = (key: string, namespaces: readonly Namespace[]) => {
    const named = /^(common|workspace|login):(.*)$/s.exec(key)
    const name = named ? named[2] : key
    for (const namespace of named ? [named[1] as Namespace] : namespaces)
      for (const tables of languages) {
        const table = tables[namespace]
        if (table && Object.hasOwn(table, name)) return table[name]
      }
  }
  return {
    /** Creates a screen's lookup function. Its namespaces are searched in order. */
    text: <N extends Namespace>(...namespaces: N[]): Lookup<N> =>
      function text(key: string, second?: string | Values, third?: Values) {
        const [fallback, values] = typeof second === 'string' ? [second, third] : [key, second]
        const found = find(key, namespaces) ?? fallback
        return values ? fillText(found, values) : found
      },
    /** Returns whether a key built at run time has a text. */
    hasText: (key: string) => find(key, ['common']) !== undefined,
  }
}

export const { text, hasText } = lookupIn(chinese)

/** The page's language, as used for dates and usage events. */
export const language = 'zh-CN'

/** Renders a text with its `strong` sections in bold. Tags inside the values are shown literally. */
export const StrongText = ({ text, values }: { text: string; values: Values }) =>
  text.split(/<\/?strong>/).map((part, index) => {
    const content = fillText(part, values)
    return index % 2 ? (
      <strong key={part} className="font-semibold text-foreground">
        {content}
      </strong>
    ) : (
      <Fragment key={part}>{content}</Fragment>
    )
  })
