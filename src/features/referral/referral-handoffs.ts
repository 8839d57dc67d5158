const LIMIT_MS = 12_000

const handoffs = new Set<Promise<void>>()

/** A link with an invitation has arrived. A sign-in waits until the result is called. */
export function beginReferralHandoff(): () => void {
  let end = (): void => undefined
  const handoff = new Promise<void>((resolve) => (end = resolve))
  handoffs.add(handoff)
  return () => {
    handoffs.delete(handoff)
    end()
  }
}

/** Fails with "referral_handoff_timeout" when a link is still being handled after twelve seconds. */
export async function waitReferralHandoffs(): Promise<void> {
  if (handoffs.size === 0) return
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('referral_handoff_timeout')), LIMIT_MS)
  })
  try {
    while (handoffs.size > 0) await Promise.race([Promise.all(handoffs), limit])
  } finally {
    clearTimeout(timer)
  }
}
