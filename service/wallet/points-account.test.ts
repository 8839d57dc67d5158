// @vitest-environment node
import { expect, it } from 'vitest'
import { openBackEnd } from '../../tests/support/back-end'

/**
 * Just the fields of a ledger line that these tests add up or compare.
 */
interface Line {
  postingId: string
  categoryCode: string
  signedAmountMinor: number
  balanceAfterMinor: number
}

async function openAccount(name: string, service = openBackEnd()) {
  const { accessToken } = await service.signInAs(name)
  const ask = (path: string) => service.ask('GET', path, undefined, { Authorization: `Bearer ${accessToken}` })
  const balance = async () => (await ask('/api/v1/points/balance')) as { availableMinor: number; sources: object }
  async function ledger(query: string): Promise<Line[]> {
    const lines: Line[] = []
    // Follows the cursor until a page names no next one, as a single page holds at most 20 lines.
    for (let cursor = ''; ;) {
      const page = await ask(`/api/v1/points/ledger?${query}&pageSize=20&cursor=${cursor}`)
      const { items, nextCursor } = page as { items: Line[]; nextCursor: string | null }
      lines.push(...items)
      if (!nextCursor) return lines
      cursor = nextCursor
    }
  }
  return { service, balance, ledger }
}

it('tells every point of an account in its lines, over several pages', async () => {
  const { balance, ledger } = await openAccount('linwan')
  // The two kinds exclude each other and together cover every category, so no posting is missing
  // or counted twice.
  const lines = [...(await ledger('kind=increase')), ...(await ledger('kind=consume'))]
  const kinds = ['activity', 'consumed', 'purchased', 'refunded', 'reset']
  expect([...new Set(lines.map(({ categoryCode }) => categoryCode))].sort()).toEqual(kinds)
  // A line repeated at the border of two pages would make the set smaller than the list.
  expect(new Set(lines.map(({ postingId }) => postingId)).size).toBe(lines.length)
  // Opening points are a posting too, so the signed amounts add up to the whole balance.
  expect(lines.reduce((sum, { signedAmountMinor }) => sum + signedAmountMinor, 0)).toBe(5000)
  const { availableMinor, sources } = await balance()
  const parts = Object.values(sources) as number[]
  expect([availableMinor, parts.reduce((sum, part) => sum + part, 0)]).toEqual([5000, 5000])
  expect(Math.min(...parts, ...lines.map(({ balanceAfterMinor }) => balanceAfterMinor))).toBeGreaterThanOrEqual(0)
})

it('keeps the points of each person apart, and sets those of everybody', async () => {
  const { service, balance } = await openAccount('linwan')
  await service.ask('POST', '/dev/interviewer', { points: 12 })
  // This account is opened after the change and begins with 12. Had it been opened with 5000,
  // taking away 4988 would have left a line among the consumed ones.
  const other = await openAccount('chenmo', service)
  expect([(await balance()).availableMinor, (await other.balance()).availableMinor]).toEqual([12, 12])
  expect((await other.ledger('kind=consume')).length).toBe(0)
})
