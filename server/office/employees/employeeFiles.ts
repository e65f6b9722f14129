import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { writeFileAtomic } from '../../base/files/atomicFile.ts'
import { isPlainName } from '../../base/files/pathInside.ts'
import { loadYaml, type Mapping, parseYamlMapping } from '../skills/frontmatter/yaml.ts'
import { damagedProfile, unknownEmployee } from './errors.ts'

/** The folder of each employee, with who it is and by which rules it works. People may edit both. */
export interface EmployeeFiles {
  employeeDir(employeeId: string): string
  /** Fails when there is no profile, or none that can be read. */
  readEmployeeFile(employeeId: string): Promise<Mapping>
  writeEmployeeFile(employeeId: string, profile: Mapping): Promise<void>
  /** The whole document; empty when there is none. */
  readDirectives(employeeId: string): Promise<string>
}

export interface EmployeeFolders extends EmployeeFiles {
  /** The profile, or null when it can't be read. */
  findEmployeeFile(employeeId: string): Promise<Mapping | null>
  writeDirectives(employeeId: string, text: string): Promise<void>
  /** Whoever changes an employee reads and writes its files in one turn, so that nobody's change is lost. */
  inTurn<T>(employeeId: string, work: () => Promise<T>): Promise<T>
}

export function createEmployeeFolders({ paths, stateFiles, log }: Environment): EmployeeFolders {
  function employeeDir(employeeId: string): string {
    if (!isPlainName(employeeId)) throw unknownEmployee(employeeId)
    return join(paths.getMivoEmployeesDir(), employeeId)
  }
  const profilePath = (employeeId: string) => join(employeeDir(employeeId), 'employee.yaml')
  const directivesPath = (employeeId: string) => join(employeeDir(employeeId), 'directives.md')

  async function readEmployeeFile(employeeId: string): Promise<Mapping> {
    const path = profilePath(employeeId)
    // Only this system writes it, with texts of any length and few fields.
    const profile = parseYamlMapping(await readFile(path, 'utf8'), Number.POSITIVE_INFINITY)
    if (!profile) throw damagedProfile(path)
    return profile
  }

  return {
    employeeDir,
    readEmployeeFile,
    writeEmployeeFile: async (employeeId, profile) =>
      writeFileAtomic(profilePath(employeeId), loadYaml().stringify(profile, { lineWidth: 120 })),

    async findEmployeeFile(employeeId) {
      try {
        return await readEmployeeFile(employeeId)
      } catch (error) {
        if (codeOf(error) !== 'ENOENT') log.warn('[Employees] 员工档案不可读:', employeeId, messageOf(error))
        return null
      }
    },

    async readDirectives(employeeId) {
      try {
        return await readFile(directivesPath(employeeId), 'utf8')
      } catch (error) {
        if (codeOf(error) === 'ENOENT') return ''
        throw error
      }
    },
    writeDirectives: async (employeeId, text) => writeFileAtomic(directivesPath(employeeId), text),

    inTurn: (employeeId, work) => stateFiles.inTurn(join(paths.getMivoEmployeesDir(), employeeId), work),
  }
}
