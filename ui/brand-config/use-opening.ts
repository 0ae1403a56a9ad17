import { useCallback, useState } from 'react'

/** The state of a dialog or an editor that is opened for a subject. The subject stays while a dialog fades out. */
export function useOpening<Subject>() {
  const [state, setState] = useState<{ key: number; open: boolean; subject?: Subject }>({
    key: 0,
    open: false,
  })
  return {
    /** `key` changes with every opening, so that a form keyed by it starts afresh. */
    ...state,
    show: useCallback(
      (subject: Subject) => setState(({ key }) => ({ key: key + 1, open: true, subject })),
      [],
    ),
    /** Closes only this opening: a save that ends late must not close the next one. */
    close: () => setState(current => (current.key === state.key ? { ...current, open: false } : current)),
  }
}
