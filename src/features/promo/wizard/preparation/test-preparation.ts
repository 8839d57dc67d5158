/*
 * Builds productions and a made-up server for tests of the asset preparation. `stateOf` gives a
 * state to work on, and `openPreparation` creates the real preparation on top of an api that logs
 * its calls and answers from a table. The api, the log and the counters of the page share
 * variables within one call of `openPreparation`, so each test gets its own set.
 */
import type { PromoCandidatePage } from '../../workbench/records/asset-use'
import { digest, medium, requirement, useView, version } from '../../workbench/records/test-records'
import { readWorkspace, stageItem } from '../../workbench/tiles/test-stage'
import { createPromoAssetPreparation } from './create-asset-preparation'
import type { PromoPreparationDependencies, PromoPreparationState } from './preparation-types'

type Api = PromoPreparationDependencies['api']

/** Stands for the browser's: every picture can be shown. */
export class ShownPicture {
  decode = async (): Promise<void> => undefined
  removeAttribute = (): void => undefined
}

/**
 * The reference is part of the media version, so assets with different references have different
 * pictures.
 */
const assetOf = (ref: string) => ({ ...medium('main'), media_version_ref: `picture-${ref}` })

export const candidate = (ref: string, more: object = {}): PromoCandidatePage['items'][number] => ({
  id: ref,
  kind: 'prop',
  display_name: `伞 ${ref}`,
  revision: '1',
  creation_mode: undefined,
  applicability: 'matching_identity',
  authorization: 'readable',
  library_version: version(ref),
  media: [assetOf(ref)],
  ...more,
})

export const libraryPage = (refs: string[], next: string | null = null): PromoCandidatePage => ({
  items: refs.map((ref) => candidate(ref)),
  next_cursor: next,
})

interface Needed {
  /** What must be confirmed before. */
  dependencies?: string[]
  /** The asset that the server has taken. */
  selected?: string
}

/** A production that needs props, with nothing chosen yet unless it is said. */
export function stateOf(needed: Record<string, Needed>, more: object = {}): PromoPreparationState {
  const ids = Object.keys(needed)
  // Requirements without a selected asset drop out here, so they get no entry among the selected
  // assets.
  const taken = ids.flatMap((id) => (needed[id]?.selected ? [{ id, ref: needed[id].selected }] : []))
  // Coverage and selected assets are both derived from `needed` and agree with each other. `more`
  // comes last and replaces whole fields: passing `coverage` discards the one built here, with all
  // its items.
  const workspace = readWorkspace({
    requirements: ids.map((id) => requirement(id, 'prop', { dependencies: needed[id]?.dependencies ?? [] })),
    coverage: {
      state: 'incomplete',
      handoff_revision: 0,
      handoff: null,
      items: ids.map((id) => ({
        requirement_id: id,
        required: true,
        binding_revision: 1,
        state: needed[id]?.selected ? 'registered_bindable' : 'missing_candidate',
      })),
    },
    selected_assets: taken.map(({ id, ref }) => ({
      requirement_id: id,
      binding_revision: 1,
      library_version: version(ref),
      media: [assetOf(ref)],
    })),
    catalog_revision: '1',
    ...more,
  })
  return { workspace, requirements: ids.map((id) => stageItem(id)), characters: [], reviews: [] }
}

type Query = Parameters<Api['prepareSnapshot']>[0][number]

/**
 * `more` changes the item around the view, and `view` the view itself. The expected binding
 * revision 1 matches the one that `stateOf` gives.
 */
export const preparedItem = (query: Query, more: object = {}, view: object = {}) => ({
  candidate_key: digest('e'),
  state: 'ready',
  issue_code: null,
  view: useView({ requirement_id: query.requirement_id, expected_binding_revision: 1, ...view }),
  ...more,
})

/** A preparation whose server gives each requirement two assets, unless a test says otherwise. */
export function openPreparation(answers: Partial<Record<keyof Api, unknown>> = {}) {
  const asked: string[] = []
  let pending: unknown = null
  let choice: unknown
  const view = (query: Query) => preparedItem(query).view
  // The usual answers, which a test replaces by name. They get the same arguments as the api call.
  const server: Record<string, (...args: never[]) => unknown> = {
    candidates: (id: string) => libraryPage([`${id}-a`, `${id}-b`]),
    // The text names the asset and the size, so a test can tell which picture was read: asset "a"
    // as a small picture gives "a:true".
    candidateImage: (_id: string, { ref }: { ref: string }, _medium: unknown, size: unknown) =>
      `${ref}:${String(size)}`,
    resultImage: (_id: string, { operation_key: key }: { operation_key: string }) => `drawn by ${key}`,
    useViewImage: () => 'prepared',
    prepareSnapshot: (queries: Query[]) => ({ items: queries.map((query) => preparedItem(query)) }),
    lookupView: view,
    ...(answers as Record<string, (...args: never[]) => unknown>),
  }
  // Any name that isn't handled first becomes an asynchronous call that is logged and then
  // answered from the table. An answer that throws thus turns into a rejected promise.
  const api = new Proxy({} as Record<string, unknown>, {
    get: (_, call: string) => {
      // These four answer synchronously, stay out of the log and can't be replaced through
      // `answers`.
      if (call === 'assertCurrent') return () => undefined
      if (call === 'pending') return () => pending
      if (call === 'inputDraft') return () => ({ description: '', view: null, generatedChoice: choice })
      if (call === 'rememberGeneratedChoice') return (_id: string, next: unknown) => void (choice = next)
      return async (...args: never[]) => {
        const [first] = args as unknown as [string | Query[] | Query]
        // The first argument is a requirement id, one query or a list of them. For a list just the
        // first query is logged: queries for "a" and "b" give "prepareSnapshot a".
        const about = typeof first === 'string' ? first : [first].flat().map((query) => query.requirement_id)[0]
        asked.push(`${call} ${about ?? ''}`)
        return server[call]?.(...args)
      }
    },
  }) as unknown as Api
  // A test sets `isShown` to false to act as if the page had been left, and reads the two counters
  // to see what was reported.
  const page = { isShown: true, changes: 0, losses: 0 }
  const preparation = createPromoAssetPreparation({
    api,
    current: () => page.isShown,
    changed: () => void (page.changes += 1),
    invalidated: () => void (page.losses += 1),
    reviewImage: async () => 'reviewed',
    characterImage: async () => 'look',
  })
  return {
    preparation,
    asked,
    page,
    // Sets the operation that the api reports as pending from now on.
    begin: (operation: unknown) => void (pending = operation),
    // Gives the requirement ids in the order of the calls. The space after the name keeps calls
    // apart whose names merely begin alike, and the split relies on ids without spaces.
    askedFor: (call: string) => asked.filter((one) => one.startsWith(`${call} `)).map((one) => one.split(' ')[1]),
    keys: (id: string) => preparation.context(id)?.tiles.map(({ key }) => key),
    // Gives an empty list when there is no context, whereas `keys` gives undefined.
    modes: (id: string) => [...(preparation.context(id)?.previews.values() ?? [])].map(({ mode }) => mode),
  }
}
