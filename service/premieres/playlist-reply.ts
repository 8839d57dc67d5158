/**
 * Readers must fetch a playlist anew, since a running one grows.
 */
export const answerPlaylist = (playlist: string): Response =>
  new Response(playlist, {
    headers: { 'Content-Type': 'application/vnd.apple.mpegurl', 'Cache-Control': 'no-store' },
  })
