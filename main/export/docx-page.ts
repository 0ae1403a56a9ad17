/** A4. All lengths are in twips, of which an inch has 1440. */
export const PAGE_SIZE = { width: 11_906, height: 16_838 }
export const MARGINS = {
  top: 1440,
  bottom: 1440,
  left: 1800,
  right: 1800,
  header: 720,
  footer: 720,
  gutter: 0,
}
export const TEXT_WIDTH = PAGE_SIZE.width - MARGINS.left - MARGINS.right
export const TEXT_HEIGHT = PAGE_SIZE.height - MARGINS.top - MARGINS.bottom
