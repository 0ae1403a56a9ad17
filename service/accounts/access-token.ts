import { createHmac, timingSafeEqual } from 'node:crypto'

export interface Claims {
  /** The account id. */
  sub: string
  /** The id of the session that the token belongs to. The token is invalid once the session ends. */
  sid: string
  iat: number
  exp: number
}

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
const sign = (text: string, key: Buffer) => createHmac('sha256', key).update(text).digest()
const header = encode({ alg: 'HS256', typ: 'JWT' })

export function writeAccessToken(claims: Claims, key: Buffer) {
  const text = `${header}.${encode(claims)}`
  return `${text}.${sign(text, key).toString('base64url')}`
}

/** Returns the token's claims if it was signed with this key and has not expired. */
export function readAccessToken(token: string, key: Buffer, nowSeconds: number): Claims | undefined {
  const [head, body, signature, ...rest] = token.split('.')
  if (head !== header || !signature || rest.length) return
  const given = Buffer.from(signature, 'base64url')
  const expected = sign(`${head}.${body}`, key)
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return
  const claims: Claims = JSON.parse(Buffer.from(body, 'base64url').toString())
  return claims.exp > nowSeconds ? claims : undefined
}
