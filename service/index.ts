import type { Socket } from 'node:net'
import type { ServiceRecovery } from '../common/local-service'
import { listenOnLoopback } from '../common/loopback-listener'
import { practiceContentPlatforms } from '../common/practice-content-platforms'
import { AccountIds } from './accounts/account-ids'
import { Accounts } from './accounts/accounts'
import { authenticateWith, authRoutes } from './accounts/api'
import { Sessions, type TokenPair } from './accounts/sessions'
import { SignInCodes } from './accounts/sign-in-codes'
import { signInRoutes } from './accounts/sign-in-pages'
import { WebSessions } from './accounts/web-sessions'
import { aiSearchRoutes } from './ai-search/routes'
import { AnalysisJobs, analysisRoutes } from './analysis/jobs'
import { createContentSite } from './content-platform/content-site'
import { openDatabase } from './database'
import { type Fault, Misbehaviour } from './http/misbehaviour'
import { createSiteServer, type ReceivedRequest, type Site } from './http/server'
import { Keys } from './keys/keys'
import { CASHIER_ENTRY_ROUTE, cashierRoutes } from './media-delivery/cashier'
import { Catalogue, catalogueRoutes } from './media-delivery/catalogue'
import { orderRoutes } from './media-delivery/order-routes'
import { type NewOrder, type Order, Orders } from './media-delivery/orders'
import { paymentRoutes } from './media-delivery/payment-routes'
import { Payments } from './media-delivery/payments'
import { inventMedia } from './media-delivery/practice-media'
import { Previews, previewRoutes } from './media-delivery/previews'
import { dashboardRoutes } from './pages/dashboard'
import { errorPage } from './pages/page'
import { siteRoutes } from './pages/site-pages'
import { articleSiteRoutes } from './practice/article-site'
import { Captcha } from './practice/captcha'
import { chatSiteRoutes } from './practice/chat-site'
import { publications } from './practice/library'
import { PracticePlatform } from './practice/platform'
import { RequestQueues } from './providers/request-queue'
import { proxyBodyLimits, proxyRoutes } from './proxy/routes'
import { Brands, brandRoutes, type ServiceBrand } from './records/brands'
import { Manifest, manifestRoutes } from './records/manifest'
import { Reports, reportRoutes } from './records/reports'
import { updateRoutes } from './records/updates'
import { Settings } from './settings'

export interface ServiceOptions {
  dataFolder: string
  /** 0, the default, takes any free port. */
  port?: number
  /** The service does not listen: the parent process holds the port and passes connections to `accept`. */
  isPortHeldByParent?: boolean
  /** When set, only sign-ins that were started by the application with this key get tokens. */
  applicationKey?: string
  /** Origins of the application's window. */
  pageOrigins?: readonly string[]
  /** Values that override those of the settings file. */
  settings?: Record<string, string>
  /** Called for every request that reaches an endpoint. */
  onRequest?(request: ReceivedRequest): void
  now?(): number
  accessTokenSeconds?: number
  aiSearchTimeoutMs?: number
  /** The minute for which providers count requests. */
  providerMinuteMs?: number
  /** The practice site's pause between two pieces of an answer. */
  practicePieceMs?: number
  practiceMediaCount?: number
}

export interface RunningService {
  /** Base address, without a slash at the end. */
  readonly url: string
  /** Address of the practice chat site. */
  readonly practiceUrl: string
  /** Creates an account and returns its tokens, bypassing the sign-in pages. */
  signUp(name: string, password?: string): Promise<TokenPair & { accountId: string }>
  /** Puts a brand into an account's list, such as one that waits to be claimed. */
  putBrand(accountId: string, brand: ServiceBrand): void
  /** Gives an account a paid order, bypassing the checkout. */
  putOrder(accountId: string, order: NewOrder): Order
  /** Changes a medium's price until the service stops. */
  setMediumPrice(code: string, price: string): void
  /** Injects a fault into a route such as "POST /api/v1/auth/refresh". Returns a function that removes it. */
  misbehave(route: string, fault: Fault): () => void
  /** Set when the database was found damaged at the start. */
  readonly recovery?: ServiceRecovery
  accept(socket: Socket): void
  stop(): Promise<void>
}

const MAIN_HOSTS = ['127.0.0.1', 'localhost']
const PRACTICE_HOST = 'practice.localhost'

export async function startService(options: ServiceOptions): Promise<RunningService> {
  const { dataFolder, port = 0, pageOrigins = [], onRequest, now = Date.now } = options
  const { accessTokenSeconds = 3600, aiSearchTimeoutMs = 140_000, practicePieceMs = 50 } = options
  const { practiceMediaCount = 320, providerMinuteMs = 60_000 } = options

  const settings = new Settings(dataFolder, options.settings)
  const { db, recovery, backUp, close: closeDatabase } = openDatabase(dataFolder)
  const accounts = new Accounts(db, now, new AccountIds(dataFolder), backUp)
  const sessions = new Sessions(db, now, accessTokenSeconds)
  const webSessions = new WebSessions(db, accounts, now, 'sorvent_session')
  const practiceSessions = new WebSessions(db, accounts, now, 'practice_session')
  const codes = new SignInCodes(now)
  const brands = new Brands(db)
  const queues = new RequestQueues(providerMinuteMs)
  const keys = new Keys(db, settings, queues)
  const practiceUrl = () => urlOf(PRACTICE_HOST)
  const manifest = new Manifest(settings, new PracticePlatform(practiceUrl))
  const publicationUrl = (publication: string) => urlOf(`${publication}.localhost`)
  const orders = new Orders({ db, settings, now, publicationUrl })
  const catalogue = new Catalogue(() => inventMedia(practiceMediaCount, publicationUrl))
  const previews = new Previews(db, now)
  const payments = new Payments({ db, now, catalogue, orders })
  const authenticate = authenticateWith(accounts, sessions)

  // The web session's cookie belongs to the host name of the sign-in, so every link must use that one.
  const keysUrl = () => `${urlOf(MAIN_HOSTS[0])}/dashboard`

  const main: Site = {
    errorPage,
    bodyLimits: proxyBodyLimits,
    nullOriginRoutes: [CASHIER_ENTRY_ROUTE],
    routes: {
      ...siteRoutes,
      ...dashboardRoutes({ webSessions, sessions, brands, keys, settings, manifest, practiceUrl }),
      ...signInRoutes(accounts, webSessions, codes, options.applicationKey, () => manifest.hasKey()),
      ...authRoutes(authenticate, sessions, codes, webSessions),
      ...brandRoutes(authenticate, brands),
      ...manifestRoutes(authenticate, manifest),
      ...reportRoutes(authenticate, new Reports(db, now)),
      ...aiSearchRoutes(authenticate, settings, queues, aiSearchTimeoutMs),
      ...analysisRoutes(authenticate, new AnalysisJobs(db, settings, queues, now)),
      ...proxyRoutes({ authenticate, settings, brands, manifest, queues, keysUrl }),
      ...catalogueRoutes(authenticate, catalogue),
      ...previewRoutes(authenticate, previews),
      ...paymentRoutes(authenticate, payments, previews),
      ...cashierRoutes(payments, pageOrigins),
      ...orderRoutes(authenticate, webSessions, orders),
      ...updateRoutes(settings),
    },
  }
  const practice: Site = {
    errorPage,
    routes: chatSiteRoutes({
      accounts,
      sessions: practiceSessions,
      settings,
      captcha: new Captcha(now),
      pieceMs: practicePieceMs,
      articleUrl: ({ publication, slug }) => `${publicationUrl(publication)}/${slug}`,
    }),
  }
  const contentSites = practiceContentPlatforms.map(platform => createContentSite(platform, dataFolder, now))
  const sites = new Map<string, Site>([
    ...MAIN_HOSTS.map(host => [host, main] as const),
    [PRACTICE_HOST, practice],
    ...contentSites.map(site => [site.host, site] as const),
    ...Object.keys(publications).map(
      name => [`${name}.localhost`, { errorPage, routes: articleSiteRoutes(name, orders) }] as const,
    ),
  ])

  const misbehaviour = new Misbehaviour()
  const server = createSiteServer({ sites, pageOrigins, misbehaviour, onRequest })
  const sockets = new Set<Socket>()
  const accept = (socket: Socket) => {
    sockets.add(socket.setNoDelay().once('close', () => sockets.delete(socket)))
    server.emit('connection', socket)
    socket.resume()
  }
  const listener = options.isPortHeldByParent ? undefined : await listenOnLoopback([port], accept)
  const usedPort = listener?.port ?? port
  if (accounts.exist()) void backUp()
  const urlOf = (host: string) => `http://${host}:${usedPort}`

  return {
    url: urlOf(MAIN_HOSTS[0]),
    practiceUrl: practiceUrl(),
    async signUp(name, password = 'correct horse') {
      const { id } = await accounts.create(name, password)
      return { accountId: id, ...sessions.start(id) }
    },
    putBrand: (accountId, brand) => brands.put(accountId, brand),
    putOrder: (accountId, order) => orders.create(accountId, order),
    setMediumPrice(code, price) {
      catalogue.get(code).item.price = price
    },
    misbehave(route, fault) {
      if (![...sites.values()].some(({ routes }) => route in routes))
        throw new Error(`No endpoint is named ${route}`)
      return misbehaviour.set(route, fault)
    },
    recovery,
    accept,
    async stop() {
      listener?.close()
      for (const socket of sockets) socket.destroy()
      await Promise.all([closeDatabase(), ...contentSites.map(site => site.close())])
    },
  }
}
