import { shellModule } from './shell'

/** Starts the outside advertising network ahead of its first ad. It does without when that fails. */
export function prepareAdRuntime(): void {
  try {
    shellModule('lumo-ad-runtime')?.prepare()
  } catch {
    // The ad starts it then, and takes longer.
  }
}
