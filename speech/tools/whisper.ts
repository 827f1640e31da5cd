import { dirname, join } from 'node:path';
import { agentExecutable } from './agent-copy';
import { createInstall, type InstallOutside } from './install-tools';
import { runTool, type ToolRun } from './run-tool';
import { type Machine, type RuntimeBudget, thisMachine, threadBudget, threadEnv } from './runtime-budget';
import { libraryEnvironment } from './tool-files';
import { createToolchain, type ToolchainOutside } from './toolchain';

type Outside = Omit<ToolchainOutside, 'canBuildTools'> & Omit<InstallOutside, 'toolchain'>;

export type Whisper = ReturnType<typeof createWhisper>;

/** The speech tools on this machine: finds, installs and runs them. */
export function createWhisper(outside: Outside) {
  const { platform = process.platform, environment = process.env, machine = thisMachine } = outside;
  const toolchain = createToolchain({ ...outside, canBuildTools: outside.buildTools !== undefined });
  const budget = (given: Machine = machine()) => threadBudget(given, { platform, environment });

  /** Returns the program and the environment with which to run a speech tool; see `agentExecutable`. */
  function agentFor(tool: string, { threads }: Pick<RuntimeBudget, 'threads'> = budget()) {
    const program = agentExecutable(tool, join(toolchain.folder, 'bin', 'agent'), platform);
    const withLibraries = libraryEnvironment([dirname(program), dirname(tool)], toolchain.spawnEnv());
    return { program, environment: { ...withLibraries, ...threadEnv({ threads }) } };
  }

  return {
    ...toolchain,
    ...createInstall({ ...outside, toolchain }),
    /** Returns how much of the machine a speech tool may use if it starts now. */
    budget,
    agentFor,

    /** Runs the command-line transcriber under our own name. Other tools don't need that: use `runTool`. */
    run(tool: string, values: string[], options: ToolRun = {}) {
      const { program, environment } = agentFor(tool);
      return runTool(program, values, { ...options, environment: { ...environment, ...options.environment } });
    },

    /**
     * Returns the arguments for the transcriber to write `<output>.srt` and print its progress. Without `-mc 0`, it
     * uses its last text as context, and a sentence that was misheard once may repeat itself for the rest of the
     * recording.
     */
    cliArgs(model: string, wav: string, output: string, given: Partial<RuntimeBudget> = {}): string[] {
      const now = budget();
      const threads = Math.max(1, Math.min(now.threads, given.threads || now.threads));
      const noGpu = given.noGpu || now.noGpu ? ['-ng'] : [];
      const work = ['-mc', '0', ...noGpu, '-t', String(threads)];
      return ['-m', model, '-f', wav, '-l', 'en', '-osrt', '-of', output, '-pp', ...work];
    },
  };
}
