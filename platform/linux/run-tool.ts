import { spawn } from 'node:child_process';

export type ToolRun = {
  /** Null when the tool is missing, was ended or took too long. */ code: number | null;
  output: string;
};
export type RunTool = (program: string, values: string[], options?: { timeoutMs?: number }) => Promise<ToolRun>;

/** Runs one of the system's small tools and never fails: a missing one answers like a tool that did not work. */
export const runTool: RunTool = (program, values, { timeoutMs = 5_000 } = {}) =>
  new Promise((resolve) => {
    const tool = spawn(program, values, {
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: timeoutMs,
      // Some answers are read by their words.
      env: { ...process.env, LC_ALL: 'C.UTF-8' },
    });
    let output = '';
    tool.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
    tool.on('error', () => resolve({ code: null, output: '' }));
    tool.on('close', (code) => resolve({ code, output }));
  });
