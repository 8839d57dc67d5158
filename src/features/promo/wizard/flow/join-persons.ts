/*
 * Creates the library of persons and connects it to the flow, the staging and the person runs. The
 * library asks through small functions, so it follows each change of production, owner and
 * selected role. Confirmed choices go to staging, and the start and end of a drawing go to
 * personRuns, which must therefore exist before this runs.
 */
import { createPersonWorkbenchClient } from '../../characters/person-client'
import { createPersonLibraryController } from '../../characters/use-person-library'
import { promoPreparationStatus } from '../../creations/preparation'
import { validatePromoLocalConfirmation } from '../../workbench/commands/local-confirmation'
import { PromoWorkbenchError } from '../../workbench/workbench-error'
import type { FlowParts } from './flow-parts'

/** The persons who play in the video. */
export function joinPersons(parts: FlowParts): void {
  const { core, sheets, facts } = parts
  const { flow } = core
  const isReady = (): boolean => flow.production !== null && promoPreparationStatus(flow.production) === 'ready'
  /** Before the assets are shown, the wizard says what is read and when. */
  const isOpened = (): boolean => flow.isPresented || (!parts.entry.isReading() && parts.uses.isRestored())

  parts.persons = createPersonLibraryController({
    productionId: () => flow.production?.id ?? '',
    owner: () => flow.ownerId,
    // All of these must hold at once. A recovery, a missing workspace or an entry that is still
    // being read keeps the library inactive.
    active: () => flow.isActive && isReady() && !flow.isRecovering && flow.workspace !== null && isOpened(),
    entryPresented: () => flow.isPresented,
    entryScopeRevision: () => parts.entry.scopeRevision(),
    // Null while a prop or scene is selected, so the library has no role to work on.
    role: () => (facts.current?.kind === 'character' ? facts.current : null),
    workspace: () => flow.workspace,
    runtime: createPersonWorkbenchClient,

    stagedPerson: (roleId) => parts.staging.personOf(roleId),
    stageConfirmation: (confirmation) => parts.staging.stage(validatePromoLocalConfirmation(confirmation)),
    bindingChanged: () => parts.assets.noteNewBindings(),
    generationStarted: parts.personRuns.started,
    generationFinished: parts.personRuns.ended,
    async generationImage(job, candidate, size) {
      const { workbench } = flow
      const { image } = candidate.outputs
      if (!workbench || !image) throw new PromoWorkbenchError('人物图片暂时无法读取')
      // Only the image is passed on; other outputs of the candidate are left out.
      const drawn = { ...candidate, outputs: { image } }
      // The size true asks for the cover. Any other value is handed on to resultImage.
      return size === true
        ? workbench.resultCover(job, drawn)
        : workbench.resultImage(job.requirement_id, job, drawn, size)
    },
    // A prop may be created while somebody is drawn.
    formOpen: () => sheets.isFormOpen && facts.current?.kind === 'character',
    previewHidden: () => sheets.isPersonHidden,
    refreshBindings: async () => void (await parts.workspace.reload({ projection: 'bindings', throws: true })),
    invalidated: parts.noteFailure,
  })
}
