import { createHash } from "node:crypto";
import { type Answer, json, type Routes, refuse, textField } from "./server.ts";

const VERSION = /^\d+\.\d+\.\d+(?:-[\w.-]+)?$/;

/**
 * The feed of a packaged application on Linux. It offers the last release that was published since
 * the start; in place of an application, a release is a script that prints its version.
 */
export function updateFeedRoutes(): Routes {
  let release = { version: "0.0.0", wrongChecksum: false };

  return {
    "PUT /operator/release": (request) => {
      const version = textField(request, "version") ?? "";
      if (!VERSION.test(version)) throw refuse(400, "invalid_request");
      release = { version, wrongChecksum: request.fields.wrongChecksum === true };
      return json(release);
    },

    "GET /updates/:file": ({ params: { file = "" } }) => {
      const { version, wrongChecksum } = release;
      const name = `orvanta-${version}.AppImage`;
      const program = `#!/bin/sh\necho "orvanta ${version}"\n`;
      if (file === name) return download(program);
      if (!/^latest-linux.*\.yml$/.test(file)) throw refuse(404, "not_found");
      const sha512 = createHash("sha512")
        .update(wrongChecksum ? "another file" : program)
        .digest("base64");
      // JSON is YAML too.
      return json({ version, files: [{ url: name, sha512, size: program.length }] });
    },
  };
}

const download = (body: string): Answer => ({
  status: 200,
  headers: { "content-type": "application/octet-stream" },
  body,
});
