// The toolbar above the web view of the in-app browser.
interface WebViewElement extends HTMLElement {
  src: string
  canGoBack(): boolean
  canGoForward(): boolean
  goBack(): void
  goForward(): void
  reload(): void
  loadURL(url: string): void
}

const find = <E extends HTMLElement = HTMLButtonElement>(id: string) => document.getElementById(id) as E
const view = find<WebViewElement>('content')
const address = find<HTMLInputElement>('url-input')

find('back-btn').onclick = () => view.canGoBack() && view.goBack()
find('forward-btn').onclick = () => view.canGoForward() && view.goForward()
find('reload-btn').onclick = () => view.reload()
find('close-btn').onclick = () => close()

// A login form shows its field as focused, so the keys must go there.
view.focus()

// Every other key goes to the page.
addEventListener('keydown', ({ key }) => key === 'F6' && address.focus())

address.value = view.src
address.onkeydown = ({ key, isComposing }) => {
  const typed = address.value.trim()
  if (key === 'Enter' && !isComposing && typed)
    view.loadURL(/^https?:\/\//i.test(typed) ? typed : `https://${typed}`)
}

function listen<Detail>(event: string, listener: (detail: Detail) => void) {
  view.addEventListener(event, e => listener((e as CustomEvent<Detail>).detail))
}
const showAddress = ({ url }: { url: string }) => {
  address.value = url
}
listen('did-navigate', showAddress)
listen('did-navigate-in-page', showAddress)
listen<{ title: string }>('title-updated', ({ title }) => {
  document.title = title
})
listen<{ url: string }>('new-window', ({ url }) => {
  // A script would fill in the address of a blank window later.
  if (url !== 'about:blank') view.loadURL(url)
})

export {}
