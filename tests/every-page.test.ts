import { expect, it } from 'vitest'
import type { OpenedApp } from './support/app'
import { beginEvening } from './support/premiere-room'
import {
  expectationOf,
  readInvitationAddresses,
  readOrderAddresses,
  readWorkAddresses,
  restOfPages,
} from './support/page-addresses'
import { watchCalls } from './support/open-calls'
import { openOtherPhone, openSignedIn, type Build } from './support/signed-in'

interface Sight {
  /** What is expected there: one of these pages, and these words, if it refuses. */
  routes: string[]
  refusal?: string
}

/** Runs in the page: what somebody would stumble over who has just opened it. */
function findFault({ routes, refusal }: Sight): string | null {
  const page = [...document.querySelectorAll<HTMLElement>('[data-route]:not([inert])')].at(-1)
  const shown = page?.dataset.route ?? ''
  const text = page?.innerText.replaceAll(/\s+/g, ' ').trim() ?? ''
  if (!routes.includes(shown) || !location.hash.startsWith(`#/${shown}`)) return `shows ${shown}`
  if (!text) return 'is empty'
  if (refusal) return document.body.innerText.includes(refusal) ? null : `doesn't say ${refusal}: ${text.slice(0, 200)}`
  if (page?.querySelector('[aria-busy="true"]')) return `goes on loading: ${text.slice(0, 200)}`
  const buttons = [...(page?.querySelectorAll('button') ?? [])].map((button) => button.innerText.trim())
  if (buttons.some((label) => /^(重试|重新加载|重新读取)/.test(label))) return `has failed: ${text.slice(0, 200)}`
  if (/正在(打开|加载|读取|进入)/.test(text)) return `goes on loading: ${text.slice(0, 200)}`
  // Real money isn't paid out, and the pages about it say so.
  const complaint =
    /.{0,20}(缺少|无效( |$)|已失效|(?<!提现服务)[暂已]不可用|不存在，|尚未收到|暂时无法|未就绪|未找到|状态未知|功能升级中)/
  const [told] = complaint.exec(text) ?? []
  return told ? `complains: ${told}` : null
}

/** Takes one address after another, the first list's first, until none is left, and gives those with a fault. */
async function walk({ page }: OpenedApp, ...lists: string[][]): Promise<string[]> {
  const faults: string[] = []
  const isWaiting = watchCalls(page)

  /** As if the address was typed. */
  async function open(address: string): Promise<string | null> {
    await page.evaluate((hash) => void (location.hash = hash), address)
    const look = async () => (isWaiting() ? 'waits for an answer' : page.evaluate(findFault, expectationOf(address)))
    const deadlineMs = Date.now() + 8000
    let fault = await look()
    while (fault && Date.now() < deadlineMs) {
      await page.waitForTimeout(30)
      fault = await look()
    }
    return fault
  }

  const next = () => lists.find((list) => list.length > 0)?.shift()
  for (let address = next(); address; address = next()) {
    // Nobody types as fast as this: the page before may still be tidying up the browser's history, and takes it along.
    const fault = (await open(address)) && (await open(address))
    if (fault) faults.push(`${address} ${fault}`)
  }
  return faults
}

it.each<Build>(['phone', 'web'])('shows something on every page of the %s build', async (build) => {
  const [author, buyer, other] = await Promise.all([
    openSignedIn(build, 'heqingshan'),
    openSignedIn(build, 'linwan'),
    openSignedIn(build, 'suye'),
  ])
  const { premiereId } = await beginEvening(author, { dramaId: 'drama-stage-at-sixty', inSeconds: -3600 })
  const orders = await readOrderAddresses(await openOtherPhone(buyer, 'linwan'))
  const authorsPhone = await openOtherPhone(author, 'heqingshan')
  const works = [
    ...(await readWorkAddresses(authorsPhone, premiereId)),
    ...(await readInvitationAddresses(authorsPhone)),
  ]
  // A browser has no scanner, so that page goes back at once.
  const rest = restOfPages([...orders, ...works]).filter((one) => build === 'phone' || !one.endsWith('/scan-code'))
  const faults = await Promise.all([
    walk(author, works, rest),
    // Most pages are the author's, who opens a second window.
    openSignedIn(build, 'heqingshan', author).then((second) => walk(second, works, rest)),
    walk(buyer, orders, rest),
    walk(other, rest),
  ])
  expect(faults.flat()).toEqual([])
})
