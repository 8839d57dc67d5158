import { randomUUID } from 'node:crypto'
import { copies } from '@/api/own-changes'
import { answer } from '../../service/index'

interface Envelope {
  data?: unknown
  error?: { code: string }
}

/** A back end of its own for each test. With `LAGGING=1` it lags behind where an app asks it. */
export function openBackEnd() {
  const world = randomUUID()
  const send = (method: string, path: string, body?: object, headers: Record<string, string> = {}) => {
    const allHeaders = { ...headers, 'x-service-world': world, ...(body && { 'content-type': 'application/json' }) }
    const options = { method, body: body && JSON.stringify(body), headers: allHeaders }
    return answer(new Request(`http://localhost${path}`, options), { isLocal: true })
  }
  /** The reply's data, or its error code. */
  const ask = async (...call: Parameters<typeof send>): Promise<unknown> => {
    const { data, error } = (await (await send(...call)).json()) as Envelope
    return data ?? error?.code
  }
  const refresh = (refreshToken?: string) =>
    ask('POST', '/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' }) as Promise<Record<string, string>>
  const signInAs = async (name: string) =>
    refresh(((await ask('GET', `/dev/sign-in?as=${name}`)) as Record<string, string>).refreshToken)
  // The service's own tests have no window.
  if (process.env.LAGGING && typeof window !== 'undefined') {
    // What the test before has done was at another one.
    Object.assign(copies, { lagMs: 1000, lastChangeMs: -Infinity })
    void ask('PUT', '/dev/faults', { mood: 'lagging' })
  }
  return { send, ask, refresh, signInAs }
}
