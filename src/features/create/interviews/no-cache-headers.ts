/** For reads that must show what was just written. */
export const noCacheHeaders = { 'Cache-Control': 'no-cache, no-store', Pragma: 'no-cache' }
