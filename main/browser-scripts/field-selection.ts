import { focusedElement } from './_components'

/** Describes the focused field and whether typing would replace all of its content. */
export interface FieldSelection {
  /** True when an input, a text area or editable content has the focus. */
  editable: boolean
  isNativeInput: boolean
  hasContent: boolean
  selectedAll: boolean
}

/** If `select` is set, an input's text is selected first. */
export default function fieldSelection({ select }: { select: boolean }): FieldSelection {
  const field = focusedElement()
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    if (select) selectText(field)
    const { length } = field.value
    return {
      editable: true,
      isNativeInput: true,
      hasContent: length > 0,
      selectedAll: length > 0 && field.selectionStart === 0 && field.selectionEnd === length,
    }
  }
  const editable = field instanceof HTMLElement && field.isContentEditable
  const selection = getSelection()
  return {
    editable,
    isNativeInput: false,
    // An empty editor may still contain an empty paragraph.
    hasContent: editable && field.textContent.trim() !== '',
    selectedAll: editable && !!selection?.rangeCount && !selection.isCollapsed,
  }
}

function selectText(field: HTMLInputElement | HTMLTextAreaElement) {
  try {
    field.select()
  } catch {}
}
