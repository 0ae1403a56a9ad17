import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)
/** Each guess costs 32 MB and about a tenth of a second. */
const cost = { N: 2 ** 15, r: 8, p: 1, maxmem: 64 * 1024 * 1024 }

/** Returns "salt:hash" in hexadecimal. */
export async function hashPassword(password: string) {
  const salt = randomBytes(16)
  return `${salt.toString('hex')}:${(await derive(password, salt, 32, cost)).toString('hex')}`
}

export async function isPassword(password: string, stored: string) {
  const [salt, hash] = stored.split(':').map(text => Buffer.from(text, 'hex'))
  return timingSafeEqual(await derive(password, salt, 32, cost), hash)
}
