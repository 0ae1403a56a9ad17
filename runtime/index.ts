export { createApplication } from './application'
export * from './types'
