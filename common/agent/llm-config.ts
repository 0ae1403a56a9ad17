// The settings of the agent and its model. "VELMORA_LLM_" and a setting's name is the variable that replaces it.

import { STATIC_FALLBACK_BRAND_INDUSTRY_OPTIONS } from '../industries'
import { parseJson } from '../parse-json'
import { setting } from '../settings'
import { isRecord } from '../unknown-values'

type Reader<T> = (text: string | undefined) => T

const wholeNumber =
  (fallback: number, minimum: number): Reader<number> =>
  text =>
    text && Number.isInteger(Number(text)) && Number(text) >= minimum ? Number(text) : fallback

const flag: Reader<boolean> = text => /^(1|true)$/i.test(text ?? '')

/** The provider's definition of a built-in tool, as JSON. Anything else leaves the tool off. */
const toolDefinition: Reader<Record<string, unknown> | undefined> = text => {
  const definition = parseJson(text ?? '')
  return isRecord(definition) ? definition : undefined
}

const readers = {
  /** A worker stays for some minutes after its last use, so this must cover the brands that a user opens meanwhile. */
  MAX_WORKERS: wholeNumber(20, 1),
  METRICS_ENABLED: flag,
  /** Model requests that all workers together may have waiting for a response. */
  GLOBAL_CONCURRENCY: wholeNumber(8, 0),
  SUB_AGENT_CONCURRENCY: wholeNumber(4, 0),
  /** Attempts per model request, the first included. The pauses between five of them add up to a quarter of a minute. */
  MAX_RETRY_ATTEMPTS: wholeNumber(5, 1),
  MAX_TOTAL_WAIT_MS: wholeNumber(60_000, 0),
  INJECT_AIGC_FRONTMATTER: flag,
  /** The service's proxy replaces this name with the model that it is set up for. */
  MODEL_NAME: text => text || 'velmora-agent',
  TITLE_MODEL_NAME: text => text ?? '',
  PROXY_URL: text => (text || `${setting('serviceUrl').replace(/\/$/, '')}/api/v1/llm`).replace(/\/$/, ''),
  ENABLE_WEB_SEARCH: toolDefinition,
  ENABLE_WEB_EXTRACTOR: toolDefinition,
  ENABLE_CODE_INTERPRETER: toolDefinition,
} satisfies Record<string, Reader<unknown>>

/** Each value is read from the environment on access, because start-up adds to the environment. */
export const LLM_CONFIG = Object.defineProperties(
  {},
  Object.fromEntries(
    Object.entries(readers).map(([name, read]) => [
      name,
      { enumerable: true, get: () => read(process.env[`VELMORA_LLM_${name}`]) },
    ]),
  ),
) as { readonly [Name in keyof typeof readers]: ReturnType<(typeof readers)[Name]> }

/** Returns the industries that the agent chooses from. */
export const getIndustryLabelsSnapshot = () =>
  STATIC_FALLBACK_BRAND_INDUSTRY_OPTIONS.map(({ label }) => label)
