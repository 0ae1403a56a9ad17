// Keeps the HTTP parser of `fetch` small. Import this first in each process that sends requests.
//
// After some ten requests the JavaScript engine would compile the parser a second time, with all optimisations. That
// takes 0.2 s of processor time and 23 MB, of which Linux keeps 7 MB. Requests are not measurably faster afterwards.
import { setFlagsFromString } from 'node:v8'

setFlagsFromString('--no-wasm-tier-up')
setFlagsFromString('--no-wasm-dynamic-tiering')
