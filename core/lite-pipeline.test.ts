import { expect, test } from 'vitest';
import { diarizeEngine, enabled } from './lite-pipeline';

const OFF = { TAVLO_LITE_PIPELINE: '0' };

test('only "0" and "false" turn the lite tier off', () => {
  expect([undefined, '', 'FALSE', ' 0', 'off'].map((value) => enabled({ TAVLO_LITE_PIPELINE: value }))).not.toContain(
    false,
  );
  expect(['0', 'false'].map((value) => enabled({ TAVLO_LITE_PIPELINE: value }))).toEqual([false, false]);
});

test.each([
  [{}, 'onnx'],
  [OFF, 'nemotron3'],
  [{ ...OFF, DIARIZE_ENGINE: 'Sherpa-ONNX ' }, 'onnx'],
  [{ TAVLO_LITE_DIARIZE: 'unknown', DIARIZE_ENGINE: 'nemotron' }, 'onnx'],
])('%o chooses the speaker separation %s', (environment, engine) => {
  expect(diarizeEngine(environment)).toBe(engine);
});
