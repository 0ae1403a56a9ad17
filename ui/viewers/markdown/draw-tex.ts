import { render } from 'katex'
import 'katex/dist/katex.min.css'

export const drawTex = (element: HTMLElement, tex: string, isBlock: boolean) =>
  render(tex, element, { displayMode: isBlock, throwOnError: false })
