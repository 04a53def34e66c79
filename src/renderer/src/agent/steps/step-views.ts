// Which view draws a step, by the exact name of its tool.

import type { Component } from 'vue'
import FileStep from './file-step.vue'
import PlainStep from './plain-step.vue'
import SearchStep from './search-step.vue'
import ShellStep from './shell-step.vue'
import SkillStep from './skill-step.vue'
import WebStep from './web-step.vue'

const VIEWS: ReadonlyMap<string, Component> = new Map<string, Component>([
  ['bash', ShellStep],
  ['read', FileStep],
  ['write', FileStep],
  ['edit', FileStep],
  ['glob', SearchStep],
  ['webfetch', WebStep],
  ['list_example_skills', SkillStep],
  ['read_example_skill', SkillStep],
  ['init_skill', SkillStep],
  ['validate_skill', SkillStep],
  ['package_skill', SkillStep],
  ['skill', SkillStep],
])

export const stepViewOf = (toolName: string): Component => VIEWS.get(toolName) ?? PlainStep
