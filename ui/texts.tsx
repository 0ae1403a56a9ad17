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
 * Gives the text of a key. A key that isn't in the tables, such as one put together from a code, comes with the
 * text to show instead.
 */
export interface Lookup<N extends Namespace> {
  (key: KeyOf<N> | NamedKey, values?: Values): string
  (key: string, fallback: string, values?: Values): string
}

/** Puts the values where their names stand in double braces. */
export const fillText = (text: string, values: Values) =>
  text.replace(/\{\{(\w+)\}\}/g, (_, name) => String(values[name] ?? ''))

/**
 * Lookups over the tables of one or more languages, the chosen one first. The page shows Chinese and carries only
 * that; the other languages' tables lack a few texts, which then come from the Chinese ones.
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
    /** The lookup of a screen; its namespaces are searched in order. */
    text: <N extends Namespace>(...namespaces: N[]): Lookup<N> =>
      function text(key: string, second?: string | Values, third?: Values) {
        const [fallback, values] = typeof second === 'string' ? [second, third] : [key, second]
        const found = find(key, namespaces) ?? fallback
        return values ? fillText(found, values) : found
      },
    /** Whether a key put together while the page runs has a text. */
    hasText: (key: string) => find(key, ['common']) !== undefined,
  }
}

export const { text, hasText } = lookupIn(chinese)

/** The language of the page, as dates and usage events name it. */
export const language = 'zh-CN'

/** A text with the parts between its `strong` tags in bold. Tags inside a value show as written. */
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
