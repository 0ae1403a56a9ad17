const rows: { figure: string; result: string }[] = []

/** Prints a result at once and keeps it for the table at the end of the run. */
export function report(figure: string, result: string) {
  rows.push({ figure, result })
  console.log(`${figure}: ${result}`)
}

/** Returns the results reported since the previous call. */
export const takeReported = () => rows.splice(0)
