/** Environment variables with which the application is started. */
export const startVariables: Record<string, string>
/** Options of Node.js with which the application's processes are started. */
export const startOptions: string[]
