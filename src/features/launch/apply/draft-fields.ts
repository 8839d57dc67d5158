import { computed, shallowRef } from 'vue'
import type { DraftLine } from './draft-line'
import type { ApplicationFields } from './draft-rules'

type Changes = Partial<ApplicationFields>

/**
 * What an author fills in, as the page shows it: the draft, and over it what was typed since it was last written down. So no
 * reading of the draft can take a letter back.
 */
export function createDraftFields(line: DraftLine, onFailure: () => void) {
  const unwritten = shallowRef<Changes>({})
  const hasUnwritten = (): boolean => Object.keys(unwritten.value).length > 0
  let writing: Promise<void> | undefined

  const fields = computed<ApplicationFields>(() => {
    const draft = line.draft.value
    const hasOwnVoice = Boolean(draft?.recording ?? draft?.sampleAssetId)
    return {
      creatorWords: draft?.creatorWords ?? '',
      curtainThanks: draft?.curtainThanks ?? '',
      selectedSlotId: draft?.selectedSlotId ?? null,
      voiceMode: draft?.voiceMode ?? (hasOwnVoice ? 'custom' : 'standard'),
      ...(draft?.voiceConsentAt && { voiceConsentAt: draft.voiceConsentAt }),
      ...unwritten.value,
    }
  })

  /** Goes on when the page is gone, until the last letter is written. */
  async function write(): Promise<void> {
    while (hasUnwritten()) {
      const changes = unwritten.value
      await line.tell({ type: 'typed', fields: changes })
      const newer = Object.entries(unwritten.value).filter(([name, value]) => Reflect.get(changes, name) !== value)
      unwritten.value = Object.fromEntries(newer)
    }
  }

  return {
    fields,
    change(changes: Changes): void {
      unwritten.value = { ...unwritten.value, ...changes }
      // What couldn't be written is tried again with the next letter.
      writing ??= write()
        .catch(onFailure)
        .finally(() => (writing = undefined))
    },
    settled: async (): Promise<void> => writing,
    forget: (): void => void (unwritten.value = {}),
  }
}

export type DraftFields = ReturnType<typeof createDraftFields>
