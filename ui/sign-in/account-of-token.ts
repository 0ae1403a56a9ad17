/** Returns the account id in an access token, or undefined if the token cannot be read. */
export function extractAccountIdFromJwt(token: string): string | undefined {
  const parts = token.split('.')
  if (parts.length !== 3) return undefined
  try {
    const bytes = Uint8Array.from(atob(parts[1].replaceAll('-', '+').replaceAll('_', '/')), character =>
      character.charCodeAt(0),
    )
    const { sub } = JSON.parse(new TextDecoder().decode(bytes))
    return typeof sub === 'string' && sub ? sub : undefined
  } catch {
    return undefined
  }
}
