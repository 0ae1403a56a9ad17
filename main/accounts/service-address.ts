import { setting } from '../../common/settings'

/** Where the service answers a request; `path` begins with "/api/". */
export const serviceAddress = (path: string, serverUrl = setting('serviceUrl')) =>
  serverUrl.replace(/\/$/, '') + path
