import { shallowReactive } from 'vue'
import { showToast } from '@/platform/messages'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import { emptyAssetDraft, type PromoAssetDraft, type PromoAssetOrigin } from '../asset-form/asset-draft'
import type { PromoGenerationPhoto } from '../object-assets/generation-order'
import type { AssetFacts } from './asset-facts'
import type { FlowBase } from './flow-base'
import type { PersonRuns } from './person-runs'

export type FormParts = FlowBase & { facts: AssetFacts; personRuns: PersonRuns }

/** Makes a photo ready for the server. */
export type PreparePhoto = (path: string) => Promise<PromoGenerationPhoto>

export type FlowForm = ReturnType<typeof createFlowForm>

/** Creates an asset for which no candidate will do: asks how, and keeps what its creator types. */
export function createFlowForm(parts: FormParts) {
  const { core, sheets, facts, picker } = parts
  const { flow } = core
  const form = shallowReactive({ draft: emptyAssetDraft('ai'), error: '' })
  const sending = core.createBusyFlag()
  /** A creator has asked for a person, and waits for the library. */
  let isOpening = (): boolean => false

  const isPerson = (): boolean => facts.current?.kind === 'character'

  function remembered(): Partial<PromoAssetDraft> {
    const { current } = facts
    if (!current) return {}
    return (isPerson() ? flow.workbench?.inputDraft(current.id).form : parts.objects.formDraft()) ?? {}
  }

  function remember({ description, city, year, era }: PromoAssetDraft): void {
    const { current } = facts
    const typed = { description, city, year, era }
    if (!current) return
    if (!isPerson()) return parts.objects.rememberForm(typed)
    try {
      flow.workbench?.rememberForm(current.id, typed)
    } catch (error) {
      form.error = toPromoWorkbenchError(error).message
    }
  }

  /** The library of persons must know what was begun before, or somebody would be drawn twice. */
  async function beginPerson(isCurrent: () => boolean): Promise<boolean> {
    const { persons } = parts
    if (!persons.restored) {
      isOpening = isCurrent
      await persons.prepareHistory()
      if (isOpening === isCurrent) isOpening = () => false
    }
    if (!isCurrent()) return false
    const hasBegun = persons.restored && (await persons.beginIndependentCreation())
    if (!hasBegun && isCurrent()) {
      showToast({ text: persons.restored ? '暂时无法创建，请稍后重试' : '人物资料暂未准备好，请重试' })
    }
    return hasBegun && isCurrent()
  }

  function isHeldUp(): boolean {
    const { persons } = parts
    const isOtherPending =
      parts.objects.pending || parts.review.review.isPending || (persons.isHoldingUp && !isPerson())
    const isPersonPending = isPerson() && persons.pending && !persons.generationInput
    const isWorking = parts.production.isAwaited() || facts.isBlocked || flow.isPreparationPending || facts.isRestoring
    return isWorking || isOtherPending || isPersonPending
  }

  return {
    form,
    sending,
    /** What was typed belongs to the asset, the draft and the visit in which it was sent. */
    captureDraft(): () => boolean {
      const { draft } = form
      const id = facts.current?.id
      const isSameVisit = core.capture('workbench', 'productionId')
      return () => isSameVisit() && sheets.isFormOpen && form.draft === draft && facts.current?.id === id
    },

    /** Asks whether a photo or words shall do. */
    async create(): Promise<void> {
      const { current } = facts
      if (!current || !facts.isInteractive || facts.isBusy || parts.objects.cardState || isOpening()) return
      const isTapCurrent = parts.navigation.captureTap()
      const isCurrent = (): boolean => isTapCurrent() && facts.current?.itemRef === current.itemRef
      if (current.kind !== 'character') {
        sheets.isCandidateInBackground = false
        if (parts.objects.activeGeneration) return parts.objects.openActiveGeneration()
        parts.persons.close()
      } else if (!(await beginPerson(isCurrent))) return
      sheets.isPersonHidden = false
      sheets.overlay = 'create'
    },
    open(origin: PromoAssetOrigin): void {
      if (flow.handoffPhase === 'checking') return
      if (isHeldUp()) return void showToast({ text: '当前资产仍在处理中，请稍后再试' })
      parts.persons.close()
      parts.objects.close()
      // A person who is still being drawn was ordered in an earlier form, and must not close this one.
      parts.personRuns.forget()
      form.draft = { ...emptyAssetDraft(origin), ...remembered() }
      form.error = ''
      Object.assign(sheets, { isPersonHidden: true, overlay: '', isFormOpen: true })
    },
    update(draft: PromoAssetDraft): void {
      form.draft = draft
      remember(draft)
    },
    /** The consent of the person on a photo holds for that photo only. */
    switchTo: (origin: PromoAssetOrigin): void => void (form.draft = { ...form.draft, origin, authorized: false }),

    pick(view: string): void {
      if (parts.production.isAwaited() || facts.isBlocked || sending.isOn()) return
      const ref = facts.current?.itemRef
      picker.open({
        purpose: 'promo-local-reference',
        count: 1,
        success([path = '']) {
          if (facts.current?.itemRef !== ref || !sheets.isFormOpen || sending.isOn() || parts.persons.busy) return
          const references = { ...form.draft.references, [view]: path }
          form.draft = { ...form.draft, references, authorized: false }
          form.error = ''
        },
        fail: ({ userMessage }) => void (userMessage && (form.error = userMessage)),
      })
    },

    close(): void {
      parts.objects.dismissGeneration(form.draft)
      parts.persons.close()
      sheets.isFormOpen = false
    },
    closeCreateSheet(): void {
      parts.persons.close()
      sheets.overlay = ''
    },
    reset(): void {
      form.draft = emptyAssetDraft('ai')
      form.error = ''
    },
  }
}
