// Maps the exact name of a tool to the component that draws its steps.

import type { Component } from 'vue'
import { wordOf } from '#shared/read-fields.ts'
import FileStep from './file-step.vue'
import PlainStep from './plain-step.vue'
import SearchStep from './search-step.vue'
import ShellStep from './shell-step.vue'
import SkillStep from './skill-step.vue'
import { TOOLS_WITH_VIEW } from './tools-with-view.ts'
import WebStep from './web-step.vue'

/**
 * The type demands a component for each name in `TOOLS_WITH_VIEW`, so a name that is added there
 * without an entry here does not compile.
 */
const VIEWS: Readonly<Record<(typeof TOOLS_WITH_VIEW)[number], Component>> = {
  bash: ShellStep,
  read: FileStep,
  write: FileStep,
  edit: FileStep,
  glob: SearchStep,
  webfetch: WebStep,
  list_example_skills: SkillStep,
  read_example_skill: SkillStep,
  init_skill: SkillStep,
  validate_skill: SkillStep,
  package_skill: SkillStep,
  skill: SkillStep,
}

export const stepViewOf = (toolName: string): Component => {
  // The name is matched against the list first. Using it directly as a key could find an inherited
  // property, such as `constructor`, instead of a component.
  const tool = wordOf(TOOLS_WITH_VIEW, toolName)
  return tool ? VIEWS[tool] : PlainStep
}
