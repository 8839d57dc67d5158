/*
 * Reads and writes the typed description and form through the workbench, by requirement. Failures
 * of these calls go to `core.report` and never to the caller, who gets an empty text or null when
 * a draft can't be read.
 */
import type { PromoAssetForm } from '../../workbench/commands/local-confirmation'
import type { AssetsCore, AssetsOf } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'

/** What somebody has typed for the asset on the screen. It outlives the app. */
export function createAssetDrafts({ controller, requirement }: PromoAssetWorkbenchOptions, core: AssetsCore) {
  const assets: AssetsOf<'description'> = core.assets

  function attempt<T>(read: () => T): T | undefined {
    try {
      return read()
    } catch (failure) {
      core.report(failure)
      return undefined
    }
  }
  const stored = () => {
    const [workbench, id] = [controller(), requirement()?.id]
    return workbench && id ? attempt(() => workbench.inputDraft(id)) : undefined
  }

  return {
    restore: (): void => void (assets.description = stored()?.description ?? ''),
    form: (): PromoAssetForm | null => stored()?.form ?? null,
    rememberDescription(text: string): void {
      const id = requirement()?.id
      if (!id) return
      // The text on the screen is set before it is stored, so a failure to store it doesn't take
      // away what was typed.
      assets.description = text
      attempt(() => controller()?.rememberInput(id, text))
    },
    rememberForm(form: PromoAssetForm): void {
      const id = requirement()?.id
      if (id) attempt(() => controller()?.rememberForm(id, form))
    },
  }
}
