import type { PageSettings } from '../page-settings'
import { requests } from './requests'

/** Describes how a bridge method differs from the default, which passes argument and reply through unchanged. */
export interface CallForm {
  /** The fields that the method takes as positional arguments. */
  args?: readonly string[]
  /** The method resolves with the data instead of the envelope. */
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
 * Builds the script that runs before a page's own scripts. The call forms are passed as data, because importing the
 * request table would pull the whole schema library into every page.
 */
export const bridgeScript = (bridge: string, settings: PageSettings) =>
  `globalThis.velmoraSettings = ${JSON.stringify(settings)};
const callForms = ${JSON.stringify(callForms)};
${bridge}`
