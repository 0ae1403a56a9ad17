// The publishing server: a child of the main process that speaks MCP on its standard input and output.

import '../common/prepare-fetch'
import { Readable } from 'node:stream'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { setting } from '../common/settings'
import { listPlatforms } from './platforms'
import { takeOutPictures } from './received-pictures'
import { createPublishServer } from './server'
import { wholeLines } from './whole-lines'

/** An article carries its pictures, so it is often larger than the transport's default limit of 10 MB. */
const MAX_MESSAGE_BYTES = 512 * 1024 * 1024

process.stdin.once('end', () => process.exit(0))

const input = Readable.from(wholeLines(takeOutPictures(process.stdin)))
await createPublishServer(listPlatforms(setting('serviceUrl'))).connect(
  new StdioServerTransport(input, process.stdout, { maxBufferSize: MAX_MESSAGE_BYTES }),
)
