/** Environment variables with which the application is started. */
export const startVariables: Record<string, string>
