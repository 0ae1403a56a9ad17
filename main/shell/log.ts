import log from 'electron-log/node'

/** The daily log. Texts begin with the component in square brackets. */
export { log }
