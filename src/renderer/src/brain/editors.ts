// The two lists by which the user steers the assistant. The settings of the agent show them.

export { default as BrainCategoriesEditor } from './categories/categories-editor.vue'
export { default as BrainSkillsManager } from './skills/skills-manager.vue'
