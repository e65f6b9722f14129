/** A set of skills for a kind of workspace. */
export interface SkillTemplate {
  name: string
  description: string
  /**
   * None of the lists below exceeds five names, the default of `max_skills`. If a longer one were
   * mounted whole, `getEffectiveSkills` would cut its tail until the workspace raised its limit.
   */
  skills: readonly string[]
}

/**
 * The key identifies a template, while `name` and `description` are text for people. The type
 * accepts any string as a key, so a lookup with an unknown one can yield undefined although the
 * compiler may not say so.
 */
export const SKILL_TEMPLATES: Readonly<Record<string, SkillTemplate>> = {
  'frontend-react': {
    name: 'React 前端项目',
    description: '适用于 React + TypeScript 前端项目',
    skills: ['code-review', 'react-best-practices', 'typescript-style', 'testing-jest'],
  },
  'backend-node': {
    name: 'Node.js 后端项目',
    description: '适用于 Express/Koa/NestJS 后端项目',
    skills: ['code-review', 'api-design', 'nodejs-best-practices', 'database-patterns', 'security-checklist'],
  },
  'backend-python': {
    name: 'Python 后端项目',
    description: '适用于 FastAPI/Django/Flask 后端项目',
    skills: ['code-review', 'api-design', 'python-style', 'database-patterns', 'security-checklist'],
  },
  'data-science': {
    name: '数据分析项目',
    description: '适用于数据分析和机器学习项目',
    skills: ['python-style', 'data-visualization', 'jupyter-best-practices', 'sql-optimization'],
  },
  fullstack: {
    name: '全栈项目',
    description: '适用于前后端一体的全栈项目',
    skills: ['code-review', 'api-design', 'react-best-practices', 'devops-docker'],
  },
  devops: {
    name: 'DevOps/基础设施项目',
    description: '适用于 CI/CD、容器化、基础设施项目',
    skills: ['devops-docker', 'devops-kubernetes', 'security-checklist', 'monitoring-logging'],
  },
}
