import type { NavigationOutcome } from '@/platform/page-host'

/** What the story's page needs of other features. `runtime/` fills it; what a missing member would do isn't offered. */
export interface NovelDetailConnections {
  openReader?(story: { releaseId: string; t: string; visualSeed: string }): Promise<NavigationOutcome>
}

export const novelDetailConnections: NovelDetailConnections = {}
