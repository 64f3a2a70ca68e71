import { expect, test } from "vitest";
import { toApplication, toBrowser } from "../src/pageAddress.js";

test.each([
  ["http://vantorel-app.localhost:1/index.html?view=pinboard", "vantorel-app://app/index.html?view=pinboard"],
  ["http://vantorel-app.localhost:1/a%2Fb#x", "vantorel-app://app/a%2Fb#x"],
])("the application and the browser name a page in their own ways: %s", (browser, application) => {
  expect(toApplication(browser)).toBe(application);
  expect(toBrowser(application)).toBe(browser);
});

test.each([
  ["another port stays visible", "http://vantorel-app.localhost:2/", "vantorel-app://app:2/"],
  ["so does a user name", "http://me@vantorel-app.localhost:1/", "vantorel-app://me:@app/"],
  [
    "another scheme is another page",
    "https://vantorel-app.localhost:1/",
    "https://vantorel-app.localhost:1/",
  ],
  ["another host is another page", "http://x.localhost:1/", "http://x.localhost:1/"],
  ["what is no address stays as it is", "no address", "no address"],
])("%s", (_name, browser, application) => {
  expect(toApplication(browser)).toBe(application);
});

test("only the application's own host is translated for the browser", () => {
  // `app.example` begins with `app`, so comparing only the beginning of the host would translate
  // it.
  expect(toBrowser("vantorel-app://app.example/")).toBe("vantorel-app://app.example/");
});
