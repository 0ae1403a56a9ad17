import { serveJob } from '../../base/thread-job'
import { parseDocument } from './parsers'

serveJob(parseDocument)
