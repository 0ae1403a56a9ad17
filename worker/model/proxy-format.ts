// Translates between the model client and the service's model proxy.
import { decodePath } from '../../common/decode-path'
import { fieldsOf } from '../../common/unknown-values'
import { getUsageContext } from '../usage-context'

/** The window encodes the paths of attached files in the user's messages, but the file tools take plain ones. */
const withPlainPaths = (text: string) =>
  text.replace(/<attachment path="([^"]*)">/g, (_, path) => `<attachment path="${decodePath(path)}">`)

/**
 * Adds the current run, its source and its brand to the JSON body of a request. Also replaces halves of emojis, which
 * the agent library leaves where it shortens a text, and which many model servers refuse.
 */
export function injectUsageContext(options: RequestInit = {}): RequestInit {
  const context = getUsageContext()
  if (!context) return options
  try {
    const body = {
      ...JSON.parse(String(options.body ?? '{}'), (_name, value) =>
        typeof value === 'string' ? withPlainPaths(value).toWellFormed() : value,
      ),
      velmora_run_id: context.run_id,
      velmora_usage_source: context.source,
      velmora_brand_id: context.brandId || undefined,
    }
    return { ...options, body: JSON.stringify(body) }
  } catch {
    return options
  }
}

/** Rewrites the service's error body into the form from which the client reads message, code and detail. */
export async function wrapErrorResponse(response: Response): Promise<Response> {
  if (response.status < 400) return response
  const body = response.clone().json()
  const { code, message, detail } = fieldsOf(await body.catch(() => undefined))
  if (!code || !message) return response
  const { status, statusText, headers } = response
  const error = { message, code, detail, type: 'invalid_request_error' }
  return new Response(JSON.stringify({ error }), { status, statusText, headers })
}
