/** Videos are asked for in pieces. An answer with the whole file has the piece cut out here. */
export async function cutRange(response: Response, range: string | null): Promise<Response> {
  const match = /^bytes=(\d*)-(\d*)$/.exec(range ?? '')
  if (response.status !== 200 || !match) return response
  const file = await response.blob()
  const [, from = '', to = ''] = match
  const start = from ? Number(from) : Math.max(0, file.size - Number(to))
  const end = from && to ? Math.min(Number(to), file.size - 1) : file.size - 1
  const headers = new Headers(response.headers)
  if (start > end) {
    headers.set('Content-Range', `bytes */${file.size}`)
    return new Response(null, { status: 416, headers })
  }
  headers.set('Content-Range', `bytes ${start}-${end}/${file.size}`)
  headers.set('Content-Length', String(end - start + 1))
  return new Response(file.slice(start, end + 1, file.type), { status: 206, headers })
}
