// Reading and writing a list of records of 5 MB, beside the JSON library that most C++ programs use, which
// fills the same structs through its own macros.
#include "core/json/records.h"
#include "benchmarks/measures.h"

#include <nlohmann/json.hpp>

namespace {

struct Author {
    std::string name;
    std::string url;
};

// One field of each kind that the two libraries have to convert: text, lists, a nested record, a
// flag, a fraction, and whole numbers with and without a sign. A new field belongs in the macro
// and in json::Describe, or the texts differ at the end.
struct Project {
    std::string id;
    std::string title;
    std::string description;
    std::vector<std::string> categories;
    std::uint64_t downloads = 0;
    double rating = 0;
    bool open = false;
    std::int32_t rank = 0;
    std::vector<Author> authors;
};

// These define to_json and from_json beside the structs, in the same namespace, where
// nlohmann-json finds them by the argument's type. Reading throws if a key is missing.
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Author, name, url)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Project, id, title, description, categories, downloads, rating, open, rank,
                                   authors)

std::vector<Project> five_megabytes_of_projects() {
    std::vector<Project> projects;
    // For i = 3 the number is 23757, with 3,703,701 downloads, a rating of 0.03, open, and rank
    // -6997. The counter has 64 bits because the downloads reach 17,899,986,933. Umlauts, quotes
    // and a line break make both sides deal with UTF-8 and escapes.
    for (std::uint64_t i = 0; i < 14500; ++i) {
        const std::string number = std::to_string(i * 7919);
        projects.push_back(
            {"project-" + number,
             "Größere Höhlen " + number,
             "Adds caves, \"ravines\" and lakes below the overworld.\nWorks with every loader; number " +
                 number,
             {"worldgen", "adventure", "fabric"},
             i * 1234567,
             static_cast<double>(i % 500) / 100.0,
             i % 3 == 0,
             static_cast<std::int32_t>(i) - 7000,
             {{"author-" + number, "https://example.net/user/" + number}}});
    }
    return projects;
}

} // namespace

// Stands outside the unnamed namespace because it specializes a template of `json`, and before
// measure_records because a specialization must be declared before its first use.
template <>
struct json::Describe<Author> {
    static constexpr Field fields[] = {field<&Author::name>(), field<&Author::url>()};
    static constexpr Info info{"Author", fields};
};
template <>
struct json::Describe<Project> {
    static constexpr Field fields[] = {
        field<&Project::id>(),         field<&Project::title>(),     field<&Project::description>(),
        field<&Project::categories>(), field<&Project::downloads>(), field<&Project::rating>(),
        field<&Project::open>(),       field<&Project::rank>(),      field<&Project::authors>(),
    };
    static constexpr Info info{"Project", fields};
};

void measure_records() {
    const std::vector<Project> projects = five_megabytes_of_projects();
    const std::string text = json::write_compact_json(projects);
    std::string ours, theirs;
    compare(
        "reading " + std::to_string(text.size() / 1000) + " kB of records", "nlohmann-json", 15,
        [&] { json::read_record_text<std::vector<Project>>(text); },
        [&] { nlohmann::json::parse(text).get<std::vector<Project>>(); });
    compare(
        "writing them", "nlohmann-json", 15, [&] { ours = json::write_compact_json(projects); },
        [&] { theirs = nlohmann::json(projects).dump(); });
    // Compared as parsed values, not as texts: nlohmann-json sorts the keys of an object, so its
    // text may list the same fields in another order.
    if (nlohmann::json::parse(ours) != nlohmann::json::parse(theirs))
        throw std::runtime_error("the texts differ");
}
