/*
 * Mounts one component per data field of the workspace store, plus a provider whose context has
 * the same number of readers. Both groups add to one shared counter, which goes back to zero
 * before each change, so a count covers only the renders of that change. The results stay on the
 * global `redraws`.
 */
import { createContext, useContext, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { useWorkspaceStore } from '../../ui/workspace-store'

const fields = Object.entries(useWorkspaceStore.getState())
  .filter(([, value]) => typeof value !== 'function')
  .map(([name]) => name as 'activeTab')

let draws = 0
function StoreReader({ field }: { field: 'activeTab' }) {
  useWorkspaceStore(store => store[field])
  draws++
  return null
}

/** The same state in a single React context, for comparison. */
const Context = createContext({})
/**
 * A placeholder until `Provider` renders and puts its state setter here, so the first render must
 * precede the context measurement.
 */
let changeContext = (_: object) => {}
function Provider() {
  const [state, setState] = useState({})
  changeContext = setState
  return (
    <Context value={state}>
      {fields.map(field => (
        <ContextReader key={field} />
      ))}
    </Context>
  )
}
function ContextReader() {
  useContext(Context)
  draws++
  return null
}

flushSync(() =>
  createRoot(document.body).render(
    <>
      {fields.map(field => (
        <StoreReader key={field} field={field} />
      ))}
      <Provider />
    </>,
  ),
)

function drawsAfter(change: () => void) {
  draws = 0
  // Renders before returning, so the counter is complete when read.
  flushSync(change)
  return draws
}

Object.assign(globalThis, {
  redraws: {
    fields: fields.length,
    store: drawsAfter(() => useWorkspaceStore.getState().setActiveTab('browser')),
    context: drawsAfter(() => changeContext({})),
  },
})
