/** A workspace as the routines know it. Rows and pages call it by its folder's name, which several may share. */
export interface RoutineWorkspace {
  /** The workspace key, by which everything in this process goes. */
  projectName: string
  workspacePath: string
  /** What stands in stored rows. */
  workspaceId: string
}
