import { ref, shallowRef } from 'vue'
import { tellFailure } from '@/features/account/tell-failure'
import { withQuery } from '@/lib/query'

/** A version that an AI has written, and that its author may take as theirs. */
export interface AdoptionTarget {
  assetId: string
  draftSequence: number
  storyId: string
}

type ConfirmationResult = { ok: true; data: { assetId: string; state: string } } | { ok: false; message: string }

interface StoryAdoptionOptions {
  confirm(assetId: string, draftSequence: number): Promise<ConfirmationResult>
  /** Gives a check that says later whether page and session are still those of now. */
  captureValidity(): () => boolean
  notify(text: string): void
  navigate(url: string): void
}

/** Asks whether a version is to be adopted, adopts it, and leads on to the story's information. */
export function useStoryAdoption({ confirm, captureValidity, notify, navigate }: StoryAdoptionOptions) {
  /** The dialog is open while there is one. */
  const target = shallowRef<AdoptionTarget>()
  const confirming = ref(false)
  let generation = 0

  function setTarget(next: AdoptionTarget | undefined): void {
    if (!confirming.value) target.value = next
  }

  async function confirmTarget(): Promise<void> {
    const wanted = target.value
    if (!wanted || confirming.value) return
    generation += 1
    const own = generation
    const isValid = captureValidity()
    confirming.value = true
    const problem = await tellFailure('确认故事版本', send(wanted))
    if (own !== generation) return
    confirming.value = false
    if (problem || !isValid()) return
    target.value = undefined
    notify('版本已确认，请完善故事信息')
    const { assetId, storyId } = wanted
    navigate(withQuery('/pages/create/story-info-editor', { assetId, storyId, first: 1 }))
  }

  /** Gives what went wrong, if anything did. */
  async function send({ assetId, draftSequence }: AdoptionTarget): Promise<string | undefined> {
    try {
      const result = await confirm(assetId, draftSequence)
      if (!result.ok) return result.message
      const isWanted = result.data.assetId === assetId && result.data.state === 'confirmed'
      return isWanted ? undefined : '确认结果不匹配，请刷新后重试'
    } catch {
      return '确认未完成，请稍后重试'
    }
  }

  return {
    target,
    confirming,
    request: (next: AdoptionTarget): void => setTarget(next),
    close: (): void => setTarget(undefined),
    confirm: confirmTarget,
    /** A confirmation that is still on its way is not heard of again. */
    reset(): void {
      generation += 1
      target.value = undefined
      confirming.value = false
    },
  }
}
