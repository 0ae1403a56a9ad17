/**
 * Environment variables for starting the application. Its child processes inherit them.
 *
 * After a large block was freed, glibc keeps ever more free memory in each process. A fixed limit turns that off, which
 * saves 15 MB in the main process and 45 MB in all. By default each thread also has a pool of its own, and free memory
 * in the middle of a pool stays there. Two pools save 10 MB and are as fast.
 */
export const startVariables =
  process.platform === 'linux' ? { MALLOC_TRIM_THRESHOLD_: '131072', MALLOC_ARENA_MAX: '2' } : {}

/**
 * Options of Node.js for each of the application's processes. Companies and virus scanners that inspect encrypted
 * connections install an authority of their own, which Node.js would not trust by itself. Reading the system's
 * authorities takes 2.5 MB in each process.
 */
export const startOptions = ['--use-system-ca']
