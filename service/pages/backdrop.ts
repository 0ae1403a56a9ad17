// Runs in the sign-in pages and draws the pale text around the card, again after every resize.
import { drawBackdrop } from '../../common/sign-in-backdrop'

const backdrop = document.querySelector('.backdrop')!
const card = document.querySelector('.card')!
const draw = () => drawBackdrop(backdrop, card)

addEventListener('resize', draw)
draw()
