import { parseJson } from '@/lib/parse-json'
import { sendHttp } from '@/platform/http'

const TIMEOUT_MS = 8000
const MAX_CHARACTERS = 2_000_000

/** Legal files are public: they are fetched without anything that tells who is asking. */
export async function fetchLegalJson(url: string): Promise<unknown> {
  const { status, bytes } = await sendHttp({ url, timeoutMs: TIMEOUT_MS, credentials: 'omit' }).response
  if (status !== 200) throw new Error('legal_http_error')
  const value = parseJson(new TextDecoder().decode(bytes))
  if (value === undefined || JSON.stringify(value).length > MAX_CHARACTERS) throw new Error('legal_invalid_json')
  return value
}
