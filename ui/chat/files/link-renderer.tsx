import type { ComponentProps, MouseEvent } from 'react'
import { tracker } from '../../usage/tracker'
import { useWorkspaceStore } from '../../workspace-store'
import { messageProperties } from '../chat-usage'
import { escapeHashesInName, isUnderKnowledge, qualifyPath } from './file-paths'
import { openBrandPath } from './file-references'

type Link = { kind: 'external' | 'anchor' | 'system' | 'knowledge'; target: string }

/** Where a link stands, for its usage event. */
type LinkSource = { messageId?: string; activeChatId?: string | null }

/** Returns what a link leads to, or nothing when it must not be followed. */
function classifyLink(href: string, brandId: string | undefined): Link | undefined {
  if (/^(https?:)?\/\//i.test(href)) return { kind: 'external', target: href }
  if (href.startsWith('#')) return { kind: 'anchor', target: href }
  if (/^(mailto|tel):/i.test(href)) return { kind: 'system', target: href }
  if (/^[a-z][a-z\d+.-]*:/i.test(href.trimStart())) return
  const target = qualifyPath(escapeHashesInName(href), brandId)
  if (isUnderKnowledge(target)) return { kind: 'knowledge', target }
}

/** A link in a chat text. One that leads neither to the web nor to the knowledge base shows as plain text. */
export function LinkRenderer({
  href = '',
  messageId,
  activeChatId,
  children,
  ...props
}: ComponentProps<'a'> & LinkSource) {
  const brandId = useWorkspaceStore(store => store.currentBrand?.id)
  const link = classifyLink(href, brandId)
  if (!link) return children

  const follow = (event: MouseEvent<HTMLElement>) => {
    const { kind, target } = link
    tracker.track('workspace_chat_link_click', {
      ...messageProperties(activeChatId, messageId),
      link_url: target,
      link_type: kind === 'external' ? 'external' : 'local',
    })
    if (kind === 'system') return
    event.preventDefault()
    if (kind === 'external') window.open(target.replace(/^\/\//, 'https://'), '_blank', 'noopener,noreferrer')
    else if (kind === 'knowledge') openBrandPath(target)
    else scrollToAnchor(event.currentTarget, target.slice(1))
  }
  // Without an address, the engine shows no internal path while the pointer rests on the link.
  if (link.kind === 'knowledge')
    return (
      <button
        type="button"
        className="cursor-pointer text-left text-primary underline-offset-3 select-text hover:underline"
        onClick={follow}
      >
        {children}
      </button>
    )
  return (
    <a {...props} href={link.target} onClick={follow}>
      {children}
    </a>
  )
}

/** Chinese text often follows an address without a space. It belongs to one only if the address begins with it. */
const WEB_ADDRESS = /(https?:\/\/(?:[\w.~:/?#@!$&'()*+,;=%[\]-]+(?<![.,;:!?])|[^\s\w]\S*))/

/** Shows plain text with its web addresses as links. */
export const TextWithLinks = ({ text, ...source }: { text: string } & LinkSource) =>
  text.split(WEB_ADDRESS).map((part, index) =>
    index % 2 ? (
      <LinkRenderer
        key={index}
        href={part}
        className="text-primary underline-offset-3 hover:underline"
        {...source}
      >
        {part}
      </LinkRenderer>
    ) : (
      part
    ),
  )

/** Looks only inside the link's own text, because the footnotes of different answers have the same ids. */
function scrollToAnchor(link: HTMLElement, id: string) {
  const candidates = link.closest('.markdown')?.querySelectorAll('[id]') ?? []
  ;[...candidates].find(element => element.id === id)?.scrollIntoView({ block: 'nearest' })
}
