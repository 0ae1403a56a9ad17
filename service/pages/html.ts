import { escapeHtml } from '../../common/escape-html'

/** Markup that is safe to send: everything put into it was escaped or is markup itself. */
export class Html {
  constructor(readonly text: string) {}
}

type Value = Html | string | number | false | null | undefined | readonly Value[]

const render = (value: Value): string => {
  if (value instanceof Html) return value.text
  if (Array.isArray(value)) return value.map(render).join('')
  return value === false || value == null ? '' : escapeHtml(String(value))
}

export const html = (parts: TemplateStringsArray, ...values: Value[]) =>
  new Html(parts.reduce((text, part, i) => text + render(values[i - 1]) + part))
