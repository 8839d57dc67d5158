import { shellModule } from './shell'

/** Keeps the screen from turning itself off while nobody touches it. A phone that refuses stays as it is. */
export function keepScreenAwake(isWanted: boolean): void {
  try {
    shellModule('screenAwake')?.keep(isWanted)
  } catch {
    // Whoever is listening to a story, or telling one, can touch the screen now and then.
  }
}
