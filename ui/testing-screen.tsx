// Installs the bridge before the page's code looks for it.
import './testing-bridge'
import { QueryClientProvider } from '@tanstack/react-query'
import { type RenderOptions, render } from '@testing-library/react'
import type { ReactNode } from 'react'
import { toast } from 'sonner'
import { afterAll } from 'vitest'
import { TooltipProvider } from './kit/tooltip'
import { createQueryClient } from './requests/query-client'
import { UnsentInput, UnsentInputContext } from './unsent-input'

// jsdom has no layout and therefore no ResizeObserver.
globalThis.ResizeObserver = class {
  observe() {}
  unobserve() {}
  disconnect() {}
}

/** A closed toast fades for 200 ms, also after its unmounting, and then it needs the window. */
const toastFadeMs = 250
afterAll(async () => {
  if (toast.getHistory().length) await new Promise(done => setTimeout(done, toastFadeMs))
})

interface Options extends Pick<RenderOptions, 'reactStrictMode'> {
  unsentInput?: UnsentInput
}

/**
 * Renders a screen for a test, with a new query client and the tooltip provider. `rerender` keeps both. Forms find what
 * the given unsent input holds.
 */
export function renderScreen(
  screen: ReactNode,
  { unsentInput = new UnsentInput(''), ...options }: Options = {},
) {
  const client = createQueryClient()
  return render(screen, {
    ...options,
    wrapper: ({ children }) => (
      <QueryClientProvider client={client}>
        <UnsentInputContext value={unsentInput}>
          <TooltipProvider>{children}</TooltipProvider>
        </UnsentInputContext>
      </QueryClientProvider>
    ),
  })
}

const CONTROLS = 'button, a, input, textarea, [role=menuitem], [role=option], [role=treeitem]'
const LINES = 'li, p, h1, h2, h3, dl, tr, header, footer, [role=menuitem], [role=option], [role=treeitem]'
const STATES = ['checked', 'pressed', 'selected', 'expanded', 'disabled', 'busy', 'invalid', 'current']

/**
 * Returns what a user finds in the area, one line for each heading, paragraph and item. Controls stand in brackets, and
 * "…" is a loading placeholder.
 */
export const readScreen = (area: Element = document.body) =>
  read(area)
    .split('\n')
    .map(line =>
      line
        .replace(/\s+/g, ' ')
        .replace(/…( …)+/g, '…')
        .trim(),
    )
    .filter(Boolean)

function read(node: Node): string {
  if (!(node instanceof Element)) return node.nodeValue!.replace(/\s+/g, ' ')
  if (node.matches('[data-slot=skeleton]')) return ' … '
  if (node.matches('style, [hidden]')) return ''
  const text = Array.from(node.childNodes, read).join('')
  // Screen readers skip placeholders and the drawings of charts.
  if (node.ariaHidden === 'true' && !node.closest('[role=img]')) return text.replace(/[^ …]/g, '')
  const isControl = node.matches(CONTROLS)
  const label =
    (isControl || node.matches('img, [role=img]')) &&
    (node.ariaLabel || node.getAttribute('alt') || (!text.trim() && node.getAttribute('title')))
  const named = label && !text.includes(label) ? `${label} ${text}` : text
  const content = isControl ? `[${[named.trim(), ...detailsOf(node)].filter(Boolean).join(' ')}]` : named
  return node.matches(LINES) && !node.matches('[aria-label=分页] li') ? `\n${content}\n` : ` ${content} `
}

/** Returns a control's address or text, and its states. */
function detailsOf(control: Element) {
  const { value, placeholder } = control as HTMLInputElement
  const held = control.matches('input, textarea') ? value || placeholder : control.getAttribute('href')
  const isNew = ![control.ariaLabel, control.textContent].includes(held)
  return [
    isNew && held,
    ...STATES.filter(state => control.matches(`[aria-${state}]:not([aria-${state}=false]), [${state}]`)),
  ]
}
