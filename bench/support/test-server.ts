/*
 * Runs an HTTP server on a free loopback port and shares the array of received bodies with the
 * caller.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'

/** Starts a server that records every request and sends the same response after `delayMs`. */
export async function startTestServer(delayMs = 0, reply = '{}') {
  const bodies: string[] = []
  const server = createServer(async (request, response) => {
    const body = await text(request)
    if (delayMs) await delay(delayMs)
    // Added after the delay, so the array's length counts requests about to be answered, not those
    // just received.
    bodies.push(body)
    response.end(reply)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/track`,
    bodies,
    stop() {
      // A connection still in use would keep `close` from calling back.
      server.closeAllConnections()
      return new Promise(done => server.close(done))
    },
  }
}
