/*
 * Sets up the asset workbench for tests, with a made-up server and a small reactive page in place
 * of the real one. Answers given by a test replace the defaults of the server. The page's
 * callbacks feed staged tiles, new operations and preparation changes back into its state, which
 * the workbench reads through getters. What it asks of the page and what its toasts say is
 * collected in two lists. Call stop at the end, since the watchers live in a scope of their own.
 */
import { effectScope, nextTick, shallowReactive, watch } from 'vue'
import { messages } from '@/platform/messages/message-state'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import { createPhone, openWorkbench } from '../../workbench/controller/test-workbench'
import { digest, useView } from '../../workbench/records/test-records'
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { upsertOperation } from '../../workbench/tiles/generations'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { native, stageItem } from '../../workbench/tiles/test-stage'
import { createPromoAssetPreparation } from '../preparation/create-asset-preparation'
import { libraryPage, preparedItem, stateOf } from '../preparation/test-preparation'
import { usePromoAssetWorkbench } from './use-promo-asset-workbench'

/**
 * The name is encoded into the address, so a test can tell by the address which picture is shown.
 * The bytes are no real image, and the count is the same whatever the name.
 */
const picture = (of: string, sha256 = digest('b')) => ({
  mime_type: 'image/webp',
  url: `data:image/webp;base64,${btoa(of)}`,
  sha256,
  byte_count: 1200,
})
export const urlOf = (of: string): string => picture(of).url

type Query = Parameters<typeof preparedItem>[0]

/** A server with two assets in the library for each requirement. */
const library = {
  // For the requirement umbrella the page holds umbrella-a and umbrella-b, so keys of different
  // requirements don't collide.
  candidates: ({ requirement_id: id }: Query) => libraryPage([`${id}-a`, `${id}-b`]),
  candidateImage: ({ library_version }: Query) => picture(library_version?.ref ?? ''),
  // Generated results get another digest than library pictures, so that their fingerprints differ
  // as well.
  resultImage: ({ source_result }: Query) => picture(source_result?.candidate_key ?? '', digest('e')),
  // Prepares one item for each query, in the same order, with a view named after the library
  // version: umbrella-a leads to view-umbrella-a.
  prepareSnapshot: (queries: Query[]) => ({
    scope_revision: digest('1'),
    revision: digest('2'),
    items: queries.map((query) => preparedItem(query, {}, { view_ref: `view-${query.library_version?.ref}` })),
  }),
  useView: (viewRef: string) => useView({ view_ref: viewRef, expected_binding_revision: 1 }),
  useViewImage: (viewRef: string) => picture(viewRef),
}

interface Page {
  requirement: PromoStageRequirement | null
  workspace: PromoWorkspace
  isActive: boolean
  stagedTile: PromoAssetTile | null
  preparedVersion: number
}

export const prop = (id: string): PromoStageRequirement =>
  stageItem(id, { native: native(id, 'prop', { constraints: [] }) })

/** The asset stage with an umbrella and a lamp, and the page around it. */
export async function openAssets(answers: object = {}, { phone = createPhone(), more = {} } = {}) {
  const state = stateOf({ umbrella: {}, lamp: {} }, more)
  const requirements = ['umbrella', 'lamp'].map(prop)
  // Later entries win, so a test can replace any default, the workspace included. The workspace is
  // a function because page is declared further down and its workspace changes during a test.
  const server: Record<string, unknown> = { ...library, workspace: () => page.workspace, ...answers }
  const opened = openWorkbench(server, phone)
  const workbench = opened.workbench as PromoAssetWorkbenchApi
  // Only the fields themselves are reactive. Changing something inside the workspace goes
  // unnoticed, so a new object has to be assigned.
  const page = shallowReactive<Page>({
    requirement: requirements[0] ?? null,
    workspace: state.workspace,
    isActive: true,
    stagedTile: null,
    preparedVersion: 0,
  })
  const preparation = createPromoAssetPreparation({
    api: workbench,
    current: () => true,
    // The count carries no meaning beyond being different: whoever reads it is told that the
    // preparation has changed.
    changed: () => void (page.preparedVersion += 1),
    invalidated: () => undefined,
    reviewImage: async () => '',
    characterImage: async () => '',
  })
  // Page, workbench and preparation must get the same workspace. Calling this is how a test plays
  // a new one arriving.
  function observe(workspace: PromoWorkspace): void {
    page.workspace = workspace
    workbench.observeWorkspace(workspace)
    preparation.observe({ ...state, requirements, workspace })
  }
  observe(state.workspace)
  /** What the page was asked for. */
  const asked: string[] = []

  // The watcher runs synchronously, so two toasts in the same tick are both recorded. With the
  // default timing the first would be lost.
  const said: string[] = []
  const scope = effectScope()
  scope.run(() =>
    watch(
      () => messages.state.toast,
      (toast) => toast && said.push(toast.text),
      { flush: 'sync' },
    ),
  )
  const assets = scope.run(() =>
    usePromoAssetWorkbench({
      controller: () => workbench,
      workspace: () => page.workspace,
      requirement: () => page.requirement,
      active: () => page.isActive,
      prepared: () => preparation,
      preparedVersion: () => page.preparedVersion,
      readRound: () => 0,
      characters: () => [],
      restoring: () => false,
      characterPending: () => false,
      stagedTile: () => page.stagedTile,
      // Does what staging asks of a page: the workbench keeps the choice, and the page shows its
      // tile.
      stageConfirmation(choice, tile) {
        workbench.updateLocalConfirmation(choice)
        page.stagedTile = tile
      },
      canAcceptReview: () => true,
      reviewAllowed: () => true,
      feedback: async () => true,
      characterFeedback: async () => true,
      publishGeneration(operation, mustReadAgain) {
        asked.push(`publish ${operation.state}${mustReadAgain ? ' and read' : ''}`)
        // The new operation is merged into a fresh workspace object, which the shallow page can
        // notice. The preparation hears of it a tick later.
        page.workspace = { ...page.workspace, operations: upsertOperation(page.workspace.operations, operation) }
        // The page prepares anew once it has settled.
        void nextTick(() => observe(page.workspace))
      },
      confirmed: () => void asked.push('confirmed'),
      handedOff: () => void asked.push('handed off'),
      invalidated: () => void asked.push('invalidated'),
      // Records whether the workbench still called itself busy when it reported the change, so a
      // test can catch a report made before the work was finished.
      changed: async () => void asked.push(assets?.busy ? 'changed, too early' : 'changed'),
      progress: async () => void asked.push('progress'),
    }),
  )
  // A scope gives undefined once it has been stopped. The check also narrows the type for the
  // result below.
  if (!assets) throw new Error('no controller')
  // The first preparation is awaited, then one more tick for the watchers that it set off, so
  // tests begin with a settled page.
  await preparation.prepareDisplay()
  await nextTick()
  return { ...opened, server, assets, page, preparation, asked, said, observe, requirements, stop: () => scope.stop() }
}
