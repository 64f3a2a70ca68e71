// Usage: node scripts/run.mjs <command> [arguments]. Old versions of Node.js must be able to read this file.
// The feature came with the versions that the build needs: 20.19 and 22.12.
if (process.features.require_module) void import("./commands.mjs");
else {
  console.error(`Please install Node.js 22.12 or newer (this is ${process.version}), then run this again.`);
  process.exitCode = 1;
}
