import { useState } from 'react'
import { toggled } from '../toggled'

/** The selection of platforms for one request. `eligible` holds the codes that can be published to now. */
export function useBatchMode(eligible: string[]) {
  const [selection, setSelection] = useState<string[]>()
  const selected = selection ?? []
  const isAllSelected = eligible.every(code => selected.includes(code))
  return {
    isOn: selection !== undefined,
    selected,
    hasEligible: eligible.length > 0,
    isAllSelected,
    start: () => setSelection(eligible),
    end: () => setSelection(undefined),
    toggle: (code: string) => setSelection(toggled(selected, code)),
    toggleAll: () =>
      setSelection(
        isAllSelected
          ? selected.filter(code => !eligible.includes(code))
          : [...new Set([...selected, ...eligible])],
      ),
  }
}

export type BatchMode = ReturnType<typeof useBatchMode>
