/**
 * The engine's binary protocol format, a subset of CBOR. Pictures and files stay as they are, while JSON would carry
 * them in base64, and each list or object is preceded by its size.
 */

const END = 0xff
const FALSE = 0xf4
const TRUE = 0xf5
const NULL = 0xf6
const DOUBLE = 0xfb
const LIST = 0x9f
const OBJECT = 0xbf
/** The tag of bytes that are no text. */
const BYTES = 0xd6
/** A tagged byte string, whose length follows in four bytes. */
const ENVELOPE = [0xd8, 0x18, 0x5a]
const HEADER_SIZE = ENVELOPE.length + 4

/** The initial byte of a value has its type in the upper three bits. */
const type = { positive: 0x00, negative: 0x20, bytes: 0x40, text: 0x60 }

class Writer {
  #buffer = Buffer.allocUnsafe(512)
  #length = 0

  get written() {
    return this.#buffer.subarray(0, this.#length)
  }

  /** Writes the same values as `JSON.stringify`, and a `Uint8Array` as bytes. */
  write(value: unknown) {
    if (typeof value === 'string') this.#writeText(value)
    else if (typeof value === 'number') this.#writeNumber(value)
    else if (typeof value === 'boolean') this.#writeByte(value ? TRUE : FALSE)
    else if (value instanceof Uint8Array) this.#writeBytes(value)
    else if (Array.isArray(value))
      this.#writeEnvelope(LIST, () => {
        for (const item of value) this.write(item)
      })
    else if (value)
      this.#writeEnvelope(OBJECT, () => {
        for (const [key, item] of Object.entries(value))
          if (item !== undefined) {
            this.#writeText(key)
            this.write(item)
          }
      })
    else this.#writeByte(NULL)
  }

  #reserve(size: number) {
    const needed = this.#length + size
    if (needed <= this.#buffer.length) return
    const larger = Buffer.allocUnsafe(Math.max(needed, 2 * this.#buffer.length))
    larger.set(this.written)
    this.#buffer = larger
  }

  #writeByte(byte: number) {
    this.#reserve(1)
    this.#buffer[this.#length++] = byte
  }

  #writeHead(type: number, number: number) {
    if (number < 24) return this.#writeByte(type | number)
    this.#writeByte(type | 26)
    this.#reserve(4)
    this.#length = this.#buffer.writeUInt32BE(number, this.#length)
  }

  #writeText(text: string) {
    const size = Buffer.byteLength(text)
    this.#writeHead(type.text, size)
    this.#reserve(size)
    this.#length += this.#buffer.write(text, this.#length)
  }

  #writeBytes(bytes: Uint8Array) {
    this.#writeByte(BYTES)
    this.#writeHead(type.bytes, bytes.length)
    this.#reserve(bytes.length)
    this.#buffer.set(bytes, this.#length)
    this.#length += bytes.length
  }

  #writeNumber(number: number) {
    const isInteger = number === (number | 0)
    if (isInteger && number >= 0) return this.#writeHead(type.positive, number)
    if (isInteger) return this.#writeHead(type.negative, -1 - number)
    this.#writeByte(DOUBLE)
    this.#reserve(8)
    this.#length = this.#buffer.writeDoubleBE(number, this.#length)
  }

  #writeEnvelope(start: number, writeContent: () => void) {
    for (const byte of ENVELOPE) this.#writeByte(byte)
    this.#reserve(4)
    this.#length += 4
    const contentStart = this.#length
    this.#writeByte(start)
    writeContent()
    this.#writeByte(END)
    this.#buffer.writeUInt32BE(this.#length - contentStart, contentStart - 4)
  }
}

export function encodeMessage(message: object): Buffer {
  const writer = new Writer()
  writer.write(message)
  return writer.written
}

/** Puts the chunks of a stream together to messages. */
export class MessageAssembler {
  #chunks: Buffer[] = []
  #size = 0
  #neededSize = HEADER_SIZE

  /** Returns the messages that the chunk completes. */
  add(chunk: Buffer): Buffer[] {
    const messages: Buffer[] = []
    this.#chunks.push(chunk)
    this.#size += chunk.length
    while (this.#size >= this.#neededSize) {
      const bytes = this.#chunks.length > 1 ? Buffer.concat(this.#chunks) : this.#chunks[0]
      const size = HEADER_SIZE + bytes.readUInt32BE(ENVELOPE.length)
      const isComplete = bytes.length >= size
      if (isComplete) messages.push(bytes.subarray(0, size))
      const rest = isComplete ? bytes.subarray(size) : bytes
      this.#chunks = [rest]
      this.#size = rest.length
      this.#neededSize = isComplete ? HEADER_SIZE : size
    }
    return messages
  }
}

class Reader {
  #position = 0
  readonly #bytes: Buffer

  constructor(bytes: Buffer) {
    this.#bytes = bytes
  }

  read(): any {
    const head = this.#bytes[this.#position++]
    switch (head & 0xe0) {
      case type.positive:
        return this.#readNumber(head)
      case type.negative:
        return -1 - this.#readNumber(head)
      case type.bytes: // A text that is not plain ASCII
        return this.#readText(head, 'utf16le')
      case type.text:
        return this.#readText(head, 'utf8')
    }
    switch (head) {
      case ENVELOPE[0]:
        this.#position += HEADER_SIZE - 1
        return this.read()
      case OBJECT:
        return this.#readObject()
      case LIST:
        return this.#readList()
      case BYTES:
        return this.#skip(this.#readNumber(this.#bytes[this.#position++]))
      case DOUBLE:
        return this.#skip(8).readDoubleBE()
      case TRUE:
        return true
      case FALSE:
        return false
      case NULL:
        return null
    }
    throw new Error(`The engine's message has an unknown value type ${head}`)
  }

  #readText(head: number, encoding: 'utf8' | 'utf16le') {
    const size = this.#readNumber(head)
    this.#position += size
    return this.#bytes.toString(encoding, this.#position - size, this.#position)
  }

  #skip(size: number) {
    const start = this.#position
    this.#position += size
    return this.#bytes.subarray(start, this.#position)
  }

  /** Reads the value or length that begins in the lower bits of the initial byte. */
  #readNumber(head: number) {
    const number = head & 0x1f
    if (number < 24) return number
    const size = 2 ** (number - 24)
    this.#position += size
    return this.#bytes.readUIntBE(this.#position - size, size)
  }

  #readList() {
    const list = []
    while (this.#bytes[this.#position] !== END) list.push(this.read())
    this.#position++
    return list
  }

  #readObject() {
    const object: Record<string, unknown> = {}
    while (this.#bytes[this.#position] !== END) {
      const key = this.read()
      object[key] = this.read()
    }
    this.#position++
    return object
  }
}

/** Returns bytes as a `Buffer` that shares the message's memory. */
export const decodeMessage = (message: Buffer) => new Reader(message).read()
