import { shallowReadonly, shallowRef, type ShallowRef } from 'vue'
import { createSerialQueue } from '@/api/serial-queue'
import { createUuid } from '@/platform/random'
import type { CeremonyCleanupResult } from './draft-cleanup'
import { changeDraft, isOutcomeOpen, type CeremonyDraft, type DraftEvent } from './draft-rules'
import { createCeremonyDraftStore, type CeremonyDraftStore } from './draft-store'

/**
 * All that happens to one person's application for one drama, one after the other, on any page. Nothing in the
 * line waits for the network, a recorder or a person.
 */
export interface DraftLine {
  readonly accountId: string
  /** The newest, for every page. Null until it was loaded, and when there is none. */
  readonly draft: Readonly<ShallowRef<CeremonyDraft | null>>
  load(): Promise<CeremonyDraft | null>
  /**
   * Writes down what somebody has learned, and gives the draft as it is then; null when it changes nothing. `counts` is
   * asked when its turn has come. A take's file belongs to the line from now on: it deletes one that can't be kept.
   */
  tell(event: DraftEvent, counts?: () => boolean): Promise<CeremonyDraft | null>
  /** The server has it. */
  markSubmitted(submittedAt: string): Promise<void>
  /** Null while nobody knows whether it was sent. */
  discard(): Promise<CeremonyCleanupResult | null>
}

const BEGINNINGS: readonly DraftEvent['type'][] = ['typed', 'spoke', 'picked']

export const newPremiereKey = (): string => `premiere-${createUuid()}`

const createCeremonyDraft = (accountId: string, dramaId: string): CeremonyDraft => ({
  schemaVersion: 1,
  accountId,
  dramaId,
  creatorWords: '',
  curtainThanks: '',
  selectedSlotId: null,
  recording: null,
  voiceMode: 'standard',
  uploadSessionId: null,
  sampleAssetId: null,
  idempotencyKey: newPremiereKey(),
  submissionPhase: 'editing',
  updatedAt: new Date().toISOString(),
})

/** Gives each person and drama one line. */
export function createDraftLines(openStore = (accountId: string) => createCeremonyDraftStore({ accountId })) {
  const stores = new Map<string, CeremonyDraftStore>()
  const lines = new Map<string, DraftLine>()

  return (account: string, drama: string): DraftLine => {
    const [accountId, dramaId] = [account.trim(), drama.trim()]
    const store = stores.get(accountId) ?? openStore(accountId)
    stores.set(accountId, store)
    const name = JSON.stringify([accountId, dramaId])
    const line = lines.get(name) ?? createDraftLine(store, dramaId)
    lines.set(name, line)
    return line
  }
}

export const draftLine = createDraftLines()

function createDraftLine(store: CeremonyDraftStore, dramaId: string): DraftLine {
  const draft = shallowRef<CeremonyDraft | null>(null)
  const inTurn = createSerialQueue()

  const change = (event: DraftEvent, counts: () => boolean): Promise<CeremonyDraft | null> =>
    inTurn(async () => {
      draft.value = await store.read(dramaId)
      const mayBegin = BEGINNINGS.includes(event.type)
      const current = draft.value ?? (mayBegin ? createCeremonyDraft(store.accountId, dramaId) : null)
      const next = current && counts() ? changeDraft(current, event) : null
      if (!next) return null
      return (draft.value = await store.save({ ...next, updatedAt: new Date().toISOString() }))
    })

  return {
    accountId: store.accountId,
    draft: shallowReadonly(draft),
    load: () => inTurn(async () => (draft.value = await store.load(dramaId))),
    tell: (event, counts = () => true) =>
      'recording' in event
        ? store.whileFresh(dramaId, event.recording, () => change(event, counts))
        : change(event, counts),
    markSubmitted: (submittedAt) =>
      inTurn(async () => {
        const submitted = await store.read(dramaId)
        if (submitted) await store.markSubmitted({ draft: submitted, submittedAt })
        draft.value = null
      }),
    async discard() {
      const current = await inTurn(() => store.read(dramaId))
      if (current && isOutcomeOpen(current)) return null
      const result = await store.discard(dramaId, inTurn)
      draft.value = await inTurn(() => store.read(dramaId))
      return result
    },
  }
}
