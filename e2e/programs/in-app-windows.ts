// A test program that opens a sign-in, then a page with a link and a page with a toolbar, as the application does
// without a system browser.
import { openInAppBrowser } from '../../main/shell/in-app-browser'
import { openExternalWithFallback } from '../../main/shell/in-app-window'
import { createApplication } from '../../runtime'

const application = createApplication()
application.userDataPath = process.env.VELMORA_USER_DATA_DIR!
application.appendSwitch('remote-debugging-port', '0')
await application.whenReady()

const site = process.env.SITE!
const onSignIn = async (code: string, state: string) => {
  console.log('signed in', code, state)
  await openExternalWithFallback(application, `${site}/page`)
  await openInAppBrowser(application, `${site}/first?a="<b>"&c=1`)
}
await openExternalWithFallback(application, `${site}/sign-in`, { onSignIn })
