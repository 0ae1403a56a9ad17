import { type ComponentType, lazy, useState } from 'react'

/**
 * A component whose code is no part of the page's first scripts. If it has been loaded ahead, it shows at once. A lazy
 * component always begins with a placeholder, and React keeps that for at least 300 ms.
 */
export function loadedAhead<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let loaded: ComponentType<Props> | undefined
  const loadAhead = async () => {
    loaded = await load()
    return { default: loaded }
  }
  const Lazy = lazy(loadAhead) as ComponentType<Props>
  function LoadedAhead(props: Props) {
    const [Component] = useState(() => loaded ?? Lazy)
    return <Component {...props} />
  }
  return Object.assign(LoadedAhead, { loadAhead })
}
