// What the editor needs from a browser's layout and jsdom lacks. Import it before the editor, and mock "./sections".
const nowhere = { left: 0, top: 0, right: 0, bottom: 0, width: 0, height: 0 }
Range.prototype.getClientRects = () => [nowhere] as never
Range.prototype.getBoundingClientRect = () => nowhere as never
document.elementFromPoint = () => null
Element.prototype.scrollIntoView = () => {}

Object.assign(globalThis, {
  IntersectionObserver: class {
    observe() {}
    unobserve() {}
  },
  scheduler: { postTask: async (task: () => void) => task() },
  CSS: { highlights: new Map() },
  Highlight: class {},
  ClipboardEvent: class extends Event {},
})
