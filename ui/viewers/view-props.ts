import type { Ref } from 'react'
import type { LineRange } from './selection/line-range'
import type { Passage } from './selection/passage'

export interface Heading {
  id: string
  level: number
  text: string
}

export interface MarkdownHandle {
  getSelectionLineRange(): LineRange | undefined
}

interface TextViewProps {
  content: string
  /** A new value makes the view show `content` again, even if the user has typed since. */
  revision: number
  fileType: string
  /** Fixed for the life of the view. */
  readOnly: boolean
  brandId?: string
  onChange(text: string): void
  onFocus(): void
  onBlur(): void
}

export interface MarkdownViewProps extends TextViewProps {
  /** Pictures with a relative address are looked for from here. */
  filePath?: string
  placeholder?: string
  onHeadingsChange?(headings: Heading[]): void
  editorRef: Ref<MarkdownHandle>
}

export interface CodeViewProps extends TextViewProps {
  onSelectionChange(passage: Passage | undefined): void
}
