import * as v from 'valibot'
import { consumerLaneClients, type SignInHandle } from '@/api/consumer-auth'
import { createNativeFetcher } from '@/api/native-fetcher'
import { consumerServiceContext, getResolvedRuntime } from '@/api/service-runtime'
import { decode } from '@/lib/decode'
import { phoneE164Of } from './credential-rules'

let latestAttempt = 0

/** The latest sign-in or sign-out counts: the check that this gives throws once a later one has begun. */
export function beginSignInAttempt(): () => void {
  latestAttempt += 1
  const attempt = latestAttempt
  return () => {
    if (attempt !== latestAttempt) throw new Error('login_superseded')
  }
}

/** Finds the service that this phone number belongs to and gives the way to sign in there. */
export async function captureSignInService(phone: string): Promise<SignInHandle> {
  const assertLatest = beginSignInAttempt()
  const lane = consumerServiceContext ? await fetchServiceLane(phone) : undefined
  assertLatest()
  return consumerLaneClients.capture(assertLatest, lane)
}

const laneReplySchema = v.object({ data: v.object({ lane: v.picklist(['production', 'review']) }) })

async function fetchServiceLane(phone: string) {
  const { status, bytes } = await createNativeFetcher()(`${getResolvedRuntime().apiBaseUrl}/api/v1/auth/service-lane`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ phoneE164: phoneE164Of(phone) }),
    credentials: 'omit',
    signal: new AbortController().signal,
  })
  if (status < 200 || status > 299) throw new Error('consumer_service_unavailable')
  return decode(laneReplySchema, JSON.parse(new TextDecoder().decode(bytes))).data.lane
}
