import type { ApplicationFields } from './draft-rules'
import type { ApplicationPage } from './use-application-submission'

/** What the page of an application lends to the voice in it. */
export interface VoicePage extends Pick<ApplicationPage, 'line' | 'fields' | 'captureVisit' | 'showStatus'> {
  change(fields: Partial<ApplicationFields>): void
  /** The application is being sent or deleted. */
  isBusy(): boolean
}
