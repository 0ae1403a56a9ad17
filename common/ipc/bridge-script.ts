import type { PageSettings } from '../page-settings'
import { requests } from './requests'

/** How a bridge method differs from one that sends its argument and hands the reply on as they are. */
export interface CallForm {
  /** The names of the fields that it takes one by one. */
  args?: readonly string[]
  /** It resolves with the data itself. */
  unwrapped?: true
  /** Its reply has no envelope. */
  raw?: true
}
export type CallForms = Record<string, CallForm>

export const callForms: CallForms = Object.fromEntries(
  Object.entries(requests).map(([channel, { options }]) => {
    const { args, unwrapped, raw } = options as CallForm
    return [channel, { args, unwrapped, raw }]
  }),
)

/**
 * The script that a window gets before its page's first one. What it must know of the requests comes as data: their
 * table would bring the whole schema library into every page.
 */
export const bridgeScript = (bridge: string, settings: PageSettings) =>
  `globalThis.velmoraSettings = ${JSON.stringify(settings)};
const callForms = ${JSON.stringify(callForms)};
${bridge}`
