import { setting } from '../../common/settings'

/** Returns the full URL of a service endpoint. `path` begins with "/api/". */
export const serviceAddress = (path: string, serverUrl = setting('serviceUrl')) =>
  serverUrl.replace(/\/$/, '') + path
