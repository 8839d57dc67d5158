// @vitest-environment node
import { expect, it } from 'vitest'
import { decodeCatalogPage, decodeLibraryCatalogAsset } from '@/features/me/library-v1/catalog-asset'
import { openBackEnd } from '../../tests/support/back-end'

// Goes through the routes and the app's own decoders, so an answer that the app can't read fails
// here too.
it('lists every prop and scene of a project once, as the app reads them', async () => {
  const { send, signInAs } = openBackEnd()
  const { accessToken } = await signInAs('linwan')
  const read = async (query: string): Promise<unknown> =>
    (await send('GET', `/api/v1/asset-library${query}`, undefined, { Authorization: `Bearer ${accessToken}` })).json()
  for (const kind of ['prop', 'scene'] as const) {
    const first = decodeCatalogPage(await read(`?kind=${kind}`), kind)
    const scope = `contextRef=${first.contextRef}`
    const last = decodeCatalogPage(await read(`?kind=${kind}&cursor=${first.nextCursor}&${scope}`), kind)
    // Twelve and then no cursor means that both kinds must have 13 to 24 entries. More or fewer
    // samples break this line.
    expect([first.items.length, last.nextCursor]).toEqual([12, null])
    const ids = [...first.items, ...last.items].map(({ assetId }) => assetId)
    expect(new Set(ids).size).toBe(ids.length)

    // Taken from the second page and fetched alone: both routes must build the same asset,
    // whatever its place in the list.
    const [asset] = last.items
    const path = `/${asset?.assetId}?versionRef=${asset?.engineRef.assetVersionRef}&${scope}`
    expect(decodeLibraryCatalogAsset(await read(path))).toEqual(asset)
  }
  const error = { code: 'asset_library_access_changed' }
  // A context other than the account's own is refused.
  expect(await read(`?kind=prop&contextRef=${'0'.repeat(64)}`)).toMatchObject({ error })
})
