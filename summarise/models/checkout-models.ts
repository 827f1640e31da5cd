/** Returns the address of the small models for tests, which a run from the checkout uses with `TAVLO_TEST_MODELS=1`. */
export const testModelAddress = (environment = process.env): string | undefined =>
  environment.TAVLO_TEST_MODELS === '1' ? (environment.TAVLO_TEST_MODEL_HUB ?? '') : undefined;
