import { serveRequests } from '../../base/serve-requests'
import { parseDocument } from './parsers'

serveRequests(parseDocument)
