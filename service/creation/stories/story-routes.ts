import type { Routes } from '../../router'
import { projectRoutes } from './creation-commands'
import { coverRoutes } from '../covers/cover-routes'
import { deliveryRoutes } from './deliveries'
import { inboxRoutes } from './inbox'
import { handoffRoutes } from './interview-handoffs'
import { loopRoutes } from './loops'
import { novelDetailRoutes } from './novel-details'
import { storyInfoRoutes } from './story-info'
import { suggestionRoutes } from './text-suggestions'
import { outlineRoutes } from './outlines'
import { testScenarioRoutes } from './test-scenarios'
import { writingRoutes } from './writing-offers'

/** What becomes of the words that were told: a direction, five assets, and a story. */
export const storyRoutes: Routes = {
  ...loopRoutes,
  ...projectRoutes,
  ...deliveryRoutes,
  ...handoffRoutes,
  ...writingRoutes,
  ...inboxRoutes,
  ...novelDetailRoutes,
  ...coverRoutes,
  ...storyInfoRoutes,
  ...suggestionRoutes,
  ...outlineRoutes,
  ...testScenarioRoutes,
}
