import { shellModule } from './shell'

/** Keeps the screen from turning itself off while nobody touches it. A phone that refuses stays as it is. */
export function keepScreenAwake(isWanted: boolean): void {
  try {
    shellModule('screenAwake')?.keep(isWanted)
  } catch {
    // It doesn't matter: people who listen to a story, or tell one, can touch the screen now and then.
  }
}
