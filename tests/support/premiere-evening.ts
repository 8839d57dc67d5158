import { answer } from '../../service'

interface Begin {
  kind: 'stage' | 'stitched' | 'items'
  inSeconds?: number
  pace?: number
}

let worldCount = 0

/** An evening of the local back end in a world of its own, and somebody who is signed in there. */
export async function openEvening(begin: Begin) {
  const headers: Record<string, string> = { 'x-service-world': `evening-${(worldCount += 1)}` }

  const fetchResponse = (path: string, body?: object): Promise<Response> => {
    const init = body && { method: 'POST', body: JSON.stringify(body) }
    const type = body && { 'content-type': 'application/json' }
    return answer(new Request(`http://localhost${path}`, { ...init, headers: { ...headers, ...type } }), {
      isLocal: true,
    })
  }
  const fetchData = async (path: string, body?: object): Promise<unknown> => {
    const response = await fetchResponse(path, body)
    const reply = (await response.json()) as { data?: unknown }
    if (!response.ok) throw new Error(`${path}: ${JSON.stringify(reply)}`)
    return reply.data
  }

  const signIn = (await fetchData('/dev/sign-in?as=chenmo')) as { refreshToken: string }
  const session = (await fetchData('/api/v1/auth/refresh', signIn)) as { accessToken: string }
  headers.authorization = `Bearer ${session.accessToken}`
  headers['x-lumo-premiere-stage'] = 'true'
  const { premiereId } = (await fetchData('/dev/premieres', begin)) as { premiereId: string }

  return {
    premiereId,
    fetchData,
    fetchText: async (path: string): Promise<string> => (await fetchResponse(path)).text(),
    /** Of this premiere. */
    ask: (path: string, body?: object) => fetchData(`/api/v1/premieres/${premiereId}/${path}`, body),
    change: (order: object) => fetchData('/dev/premieres', { premiereId, ...order }),
  }
}
