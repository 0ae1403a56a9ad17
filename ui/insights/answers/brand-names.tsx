import { useMemo } from 'react'
import { useWorkspaceStore } from '../../workspace-store'

export const BRAND_MARK_STYLES = 'rounded-[3px] bg-primary-soft px-0.5 text-primary'

/** Returns a pattern for `split` that captures the open brand's name and aliases. */
export function useBrandNamePattern() {
  const brand = useWorkspaceStore(state => state.currentBrand)
  return useMemo(() => {
    const names = [brand?.name ?? '', ...(brand?.aliases ?? [])].map(name => name.trim()).filter(Boolean)
    const alternatives = names
      .sort((a, b) => b.length - a.length)
      // A Latin name must not match inside a longer word.
      .map(name => name.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replace(/^(?=\w)|(?<=\w)$/g, '\\b'))
    return names.length ? new RegExp(`(${alternatives.join('|')})`, 'i') : undefined
  }, [brand])
}

/** Plain text with the open brand's names marked. */
export function BrandMarkedText({ text }: { text: string }) {
  const pattern = useBrandNamePattern()
  if (!pattern) return text
  return text.split(pattern).map((part, index) =>
    index % 2 ? (
      <mark key={index} className={BRAND_MARK_STYLES}>
        {part}
      </mark>
    ) : (
      part
    ),
  )
}
