// Runs in the sign-in pages: pale words around the card, in whole characters at any window size.
import { drawBackdrop } from '../../common/sign-in-backdrop'

const backdrop = document.querySelector('.backdrop')!
const card = document.querySelector('.card')!
const draw = () => drawBackdrop(backdrop, card)

addEventListener('resize', draw)
draw()
