/*
 * Lists the props and scenes of a user's project, and answers single ones by id and version.
 * `SUBJECTS` is built once from the picture themes and is the same for everybody. `assetsOf` ties
 * it to a user through digests of the user id, so nothing has to be stored. Both routes first
 * check the project that was asked for and then pick from what `assetsOf` returns.
 */
import { createHash } from 'node:crypto'
import type { catalogAssetSchema } from '@/features/me/library-v1/catalog-asset'
import { describePicture } from '../promo/pictures/pictures'
import { FILM_THEMES, picturesOf, PROP_THEMES } from '../promo/pictures/themes'
import { Refusal, type Reply } from '../replies'
import { signedIn, type Routes } from '../router'

type CatalogAsset = Reply<typeof catalogAssetSchema>

const PAGE_SIZE = 12
const SAMPLE_DAY = Date.parse('2026-03-05T09:30:00.000Z')

const digestOf = (text: string): string => createHash('sha256').update(text).digest('hex')
/** Everybody works on one project, their own. */
const contextOf = (userId: string): string => digestOf(`project of ${userId}`)

/**
 * The order of this list decides the pages and the dates. A prop's picture has the prop's id,
 * whereas a scene takes its picture from `picturesOf` and is numbered separately.
 */
const SUBJECTS = [
  ...Object.entries(PROP_THEMES).flatMap(([theme, { name, look, pictures }]) =>
    Array.from({ length: pictures }, (_, index) => {
      const id = `${theme}-${index + 1}`
      return { kind: 'prop' as const, id, picture: id, name, look, take: index + 1 }
    }),
  ),
  ...Object.entries(FILM_THEMES).flatMap(([theme, { name, look }]) =>
    picturesOf(theme as keyof typeof FILM_THEMES).map((picture, index) => {
      return { kind: 'scene' as const, id: `${theme}-${index + 1}`, picture, name, look, take: index + 1 }
    }),
  ),
]

/** One prop has no picture yet. */
const WITHOUT_PICTURE = 'lamp-2'

/**
 * Gives functions rather than assets, so a page builds and describes just the entries that it
 * shows. An unknown kind gives an empty list.
 */
function assetsOf(userId: string, kind: string): (() => CatalogAsset)[] {
  const projectRef = `project-${contextOf(userId).slice(0, 12)}`
  return SUBJECTS.filter((subject) => subject.kind === kind).map(({ id, picture, name, look, take }, place) => () => {
    const assetId = `${kind}-${id}`
    // Each place is 90 minutes older than the one before: place 0 was made at 09:30, place 1 at
    // 08:00. The list thus runs from the newest to the oldest.
    const madeAt = new Date(SAMPLE_DAY - place * 5_400_000).toISOString()
    return {
      assetId,
      revision: take,
      kind: kind === 'prop' ? 'prop' : 'scene',
      mode: 'unknown',
      readOnly: true,
      name: take === 1 ? name : `${name} ${take}`,
      description: look,
      createdAt: madeAt,
      updatedAt: madeAt,
      previewMessage: '预览图准备中',
      result: picture === WITHOUT_PICTURE ? null : pictureOf(picture),
      engineRef: {
        projectRef,
        subjectRef: `subject-${id}`,
        assetRef: assetId,
        assetVersionRef: `${assetId}.v${take}`,
        contentDigest: digestOf(`${projectRef} ${assetId} ${take}`),
        catalogRevision: 1,
      },
    }
  })
}

function pictureOf(picture: string): CatalogAsset['result'] {
  const { mime_type: mimeType, url, byte_count: byteCount } = describePicture(picture)
  return { mediaId: `media-${picture}`, mimeType, origin: 'managed', byteCount, url }
}

function assertProject(url: URL, userId: string): void {
  // Without a context the request passes: the first page is asked for like that, and its answer
  // names the context for the next requests.
  const asked = url.searchParams.get('contextRef')
  if (asked && asked !== contextOf(userId)) throw new Refusal(403, 'asset_library_access_changed')
}

/** The props and scenes of the project that somebody works on. They are answered without the usual envelope. */
export const projectCatalogueRoutes: Routes = {
  'GET /api/v1/asset-library': signedIn(({ account: { userId }, url }) => {
    assertProject(url, userId)
    const assets = assetsOf(userId, url.searchParams.get('kind') ?? '')
    const start = Number(url.searchParams.get('cursor') ?? 0)
    // A cursor is a plain offset, such as `12` for the second page. One at or behind the end is
    // refused rather than answered with an empty page, and so is a kind that has no assets.
    if (assets.length === 0 || !Number.isInteger(start) || start < 0 || start >= assets.length) {
      throw new Refusal(400, 'asset_library_invalid_query')
    }
    const end = start + PAGE_SIZE
    return Response.json({
      items: assets.slice(start, end).map((read) => read()),
      nextCursor: end < assets.length ? String(end) : null,
      contextRef: contextOf(userId),
    })
  }),

  'GET /api/v1/asset-library/:assetId': signedIn(({ account: { userId }, url, params }) => {
    assertProject(url, userId)
    // The kind is what stands before the first hyphen: `prop-lamp-2` is looked for among the
    // props. Assets are built one after another until the id fits, and the one found is built
    // again below.
    const read = assetsOf(userId, params.assetId?.split('-')[0] ?? '').find((make) => make().assetId === params.assetId)
    const asset = read?.()
    // The id alone isn't enough. `prop-lamp-2` is answered only together with `prop-lamp-2.v2`,
    // and a wrong version looks the same as an unknown asset.
    if (!asset || asset.engineRef.assetVersionRef !== url.searchParams.get('versionRef')) {
      throw new Refusal(404, 'asset_library_not_found')
    }
    return Response.json(asset)
  }),
}
