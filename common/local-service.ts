import { createHmac } from 'node:crypto'

/** What became of a damaged account database: a backup took its place, or it had to start empty. */
export type ServiceRecovery = 'restored' | 'reset'

/** The one message that the local service sends to the process that started it. */
export type LocalServiceMessage = { url: string; recovery?: ServiceRecovery } | { error: string }

/** Carries the application's key to the service. Unlike arguments, the environment is hidden from other users. */
export const APPLICATION_KEY_VARIABLE = 'VELMORA_APPLICATION_KEY'

/** Proves that a sign-in with this code challenge was started by the application that owns the service. */
export const signInProof = (applicationKey: string, codeChallenge: string) =>
  createHmac('sha256', applicationKey).update(codeChallenge).digest('base64url')
